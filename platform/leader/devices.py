"""The member devices behind the leader's proxy: their parameters, their SIP service and their certificate store.

They keep state and refuse what a device would. Nothing here waits or has a thread; the leader calls it, one request at
a time. No call is ever made: an account counts as registered while it is enabled and names a registrar.
"""

import copy
import json
import ssl
import tempfile
import textwrap
import time
import urllib.parse
from xml.etree import ElementTree
from xml.sax.saxutils import escape

NEW_DEVICE = {
    'parameters': {
        'AudioSource.A0.AudioSupport': 'no',
        'Audio.DuplexMode': 'half',
        'AudioSource.A0.VerevizProcessing.EchoCancellingEnabled': 'no',
    },
    'sip': {
        'SIPEnabled': False, 'SIPPort': 5060, 'SIPTLSPort': 5061, 'STUNEnabled': False, 'STUNServers': [],
        'TURNEnabled': False, 'TURNServers': [], 'ICEEnabled': False, 'AllowIncomingCalls': False,
        'ApplyUserAuthentication': False, 'ApplyAllowedURIs': False, 'AllowedURIs': [],
        'Attribute': [{'Name': 'LogLevel', 'Value': '1'}], 'CallingTimeout': 60,
    },
    'codecs': [{'Name': 'opus', 'SampleRate': 48000}, {'Name': 'G722', 'SampleRate': 16000}, {'Name': 'PCMU'}],
    'accounts': {},  # by their ids
    'certificates': {},  # by their aliases: {"pem", and "key" for a client certificate}
}
KNOWN_CODECS = {'opus', 'L16', 'G722', 'speex', 'PCMU', 'PCMA'}
CONFIGURATION_KEYS = NEW_DEVICE['sip'].keys() - {'CallingTimeout'}
ACCOUNT_KEYS = {'UserId', 'Password', 'Registrar', 'PublicDomain', 'Id', 'SIPSEnabled', 'Transport', 'MediaEncryption',
                'VerifyServerCertificate'}
ENVELOPE = ('<?xml version="1.0" encoding="UTF-8"?>\n<env:Envelope xmlns:env="http://www.w3.org/2003/05/soap-envelope"'
            ' xmlns:tds="http://www.onvif.org/ver10/device/wsdl" xmlns:tt="http://www.onvif.org/ver10/schema">'
            '<env:Body>{}</env:Body></env:Envelope>')


class Refused(Exception):
    """Its arguments are the fault's codes, from the general to the particular."""


class Devices:
    """`on_change(device_id, 'sip_enabled')` is called whenever a device's SIP service is switched on."""

    def __init__(self, on_change=lambda device_id, what: None):
        self._on_change = on_change
        self._devices = {}

    def state(self):
        """Of the devices that differ from a new one."""
        return copy.deepcopy({id: device for id, device in self._devices.items() if device != NEW_DEVICE})

    def load(self, state):
        """{device id: some members of its state}; what is not named stays."""
        for id, members in state.items():
            self._device(id).update(copy.deepcopy(members))

    def request(self, device_id, method, target, body):
        """Gives status, content type and body."""
        device = self._device(device_id)
        path, _, query = target.partition('?')
        if (method, path) == ('GET', 'dizo-cgi/param.cgi'):
            return 200, 'text/plain', parameters(device['parameters'], query).encode()
        if (method, path) == ('POST', 'quirn/services'):
            status, answer = certificate_call(device, body)
            return status, 'application/soap+xml; charset=utf-8', ENVELOPE.format(answer).encode()
        if path == 'quirn/call':
            was_enabled = device['sip']['SIPEnabled']
            status, answer = sip_call(device, body)
            if device['sip']['SIPEnabled'] and not was_enabled:
                self._on_change(device_id, 'sip_enabled')
            return status, 'application/json', json.dumps(answer).encode()
        return 404, 'text/plain', b'Not found\n'

    def _device(self, id):
        if id not in self._devices:
            self._devices[id] = copy.deepcopy(NEW_DEVICE)
        return self._devices[id]


# Parameters: failures are texts under status 200.

def parameters(values, query):
    given = dict(urllib.parse.parse_qsl(query))
    action = given.pop('action', None)
    if action == 'list':
        name = given.get('group')
        return f'{name}={values[name]}\n' if name in values else f"# Error: Error -1 getting param in group '{name}'\n"
    if action != 'update':
        return '# Error: Unknown action\n'
    given = {name.removeprefix('root.'): value for name, value in given.items()}
    values.update({name: value for name, value in given.items() if name in values})
    return ''.join(f"# Error: Error setting '{name}'!\n" for name in given if name not in values) or 'OK\n'


# SIP

def sip_call(device, body):
    try:
        try:
            (action, arguments), = json.loads(body).items()
            return 200, SIP_ACTIONS[action](device, **arguments) or {}
        except (ValueError, KeyError, TypeError, AttributeError):
            raise Refused('ter:InvalidArgs') from None
    except Refused as refusal:
        return 400, {'Fault': 'env:Sender', **dict(zip(('FaultCode', 'FaultSubCode'), refusal.args))}


def set_configuration(device, SIPConfiguration):
    configuration = {key: value for key, value in SIPConfiguration.items() if value is not None}
    if not CONFIGURATION_KEYS <= configuration.keys() or configuration['SIPPort'] == configuration['SIPTLSPort']:
        raise Refused('ter:InvalidArgs')
    device['sip'] = configuration


def account(device, id):
    if id not in device['accounts']:
        raise Refused('ter:InvalidArgVal', 'ter:NotFound')
    return device['accounts'][id]


def set_account(device, SIPAccount):
    if not ACCOUNT_KEYS <= SIPAccount.keys() or None in SIPAccount.values() or not SIPAccount['Id']:
        raise Refused('ter:InvalidArgs')
    if 'Certificate' in SIPAccount and 'key' not in device['certificates'].get(SIPAccount['Certificate'], {}):
        raise Refused('ter:InvalidArgs')
    device['accounts'][SIPAccount['Id']] = SIPAccount
    return {'SIPAccountId': SIPAccount['Id']}


def remove_account(device, SIPAccountId):
    account(device, SIPAccountId)
    del device['accounts'][SIPAccountId]


def account_status(device, SIPAccountId):
    found = account(device, SIPAccountId)
    registered = device['sip']['SIPEnabled'] and found.get('Enabled', True) and found['Registrar']
    return {'SIPAccountStatus': {
        'SIPAccountId': SIPAccountId, 'SIPURI': f'sip:{found["UserId"]}@{found["PublicDomain"]}',
        'RegURI': f'sip:{found["Registrar"]}' if registered else '',
        'Status': 200 if registered else 0, 'StatusText': 'OK' if registered else 'Not registered'}}


def set_codecs(device, AudioCodec):
    if not AudioCodec or not {codec['Name'] for codec in AudioCodec} <= KNOWN_CODECS:
        raise Refused('ter:InvalidArgs')
    device['codecs'] = AudioCodec


SIP_ACTIONS = {
    'ivcall:GetSIPConfiguration': lambda device: {'SIPConfiguration': device['sip']},
    'ivcall:SetSIPConfiguration': set_configuration,
    'ivcall:GetSIPAccount': lambda device, SIPAccountId: {'SIPAccount': account(device, SIPAccountId)},
    'ivcall:SetSIPAccount': set_account,
    'ivcall:RemoveSIPAccount': remove_account,
    'ivcall:GetSIPAccountStatus': account_status,
    'ivcall:GetAudioCodecs': lambda device: {'AudioCodec': device['codecs']},
    'ivcall:SetAudioCodecs': set_codecs,
}


# Certificates

def certificate_call(device, body):
    try:
        try:
            operation, = ElementTree.fromstring(body).find('{*}Body')
            name = operation.tag.removeprefix('{http://www.onvif.org/ver10/device/wsdl}')
            carry_out = CERTIFICATE_OPERATIONS[name]
        except (ElementTree.ParseError, ValueError, KeyError, TypeError):
            raise Refused('ter:WellFormed') from None
        return 200, f'<tds:{name}Response>{carry_out(device, operation) or ""}</tds:{name}Response>'
    except Refused as refusal:
        subcodes = ''.join(f'<env:Subcode><env:Value>{code}</env:Value>' for code in refusal.args)
        return 400, (f'<env:Fault><env:Code><env:Value>env:Sender</env:Value>{subcodes}'
                     f'{"</env:Subcode>" * len(refusal.args)}</env:Code>'
                     '<env:Reason><env:Text xml:lang="en">Refused</env:Text></env:Reason>'
                     f'<env:Detail><env:Text>{refusal.args[-1]}</env:Text></env:Detail></env:Fault>')


def examine(pem, key=None):
    """What OpenSSL reads in a certificate; refuses one that is broken, or doesn't belong to the key."""
    with tempfile.NamedTemporaryFile('w') as file:
        file.write(pem + (key or ''))
        file.flush()
        try:
            if key is not None:
                ssl.SSLContext(ssl.PROTOCOL_TLS_CLIENT).load_cert_chain(file.name, password='')
            return ssl._ssl._test_decode_cert(file.name)  # the library's only reader of any certificate's details
        except ssl.SSLError:
            raise Refused('ter:InvalidArgVal', 'ter:CertificateFormat') from None


def install(device, entries, with_key):
    """All of them or none."""
    new = {}
    for entry in entries:
        alias = entry.findtext('{*}CertificateID', '')
        if not 0 < len(alias.encode()) <= 128 or alias in device['certificates'] or alias in new:
            raise Refused('ter:InvalidArgVal', 'ter:Duplicate')
        data = ''.join(entry.findtext('{*}Certificate/{*}Data', '').split())
        lines = ['-----BEGIN CERTIFICATE-----', *textwrap.wrap(data, 64), '-----END CERTIFICATE-----', '']
        new[alias] = {'pem': '\n'.join(lines)}
        if with_key:
            new[alias]['key'] = entry.findtext('{*}PrivateKey/{*}Data', '')
        examine(**new[alias])
    device['certificates'].update(new)


def alias_of(device, operation):
    alias = operation.findtext('{*}CertificateID')
    if alias not in device['certificates']:
        raise Refused('ter:InvalidArgVal', 'ter:CertificateID')
    return alias


def information(device, operation):
    alias = alias_of(device, operation)
    pem = device['certificates'][alias]['pem']
    details = examine(pem)
    begin, end = (time.strftime('%Y-%m-%dT%H:%M:%SZ', time.gmtime(ssl.cert_time_to_seconds(details[name])))
                  for name in ('notBefore', 'notAfter'))
    return (f'<tds:CertificateInformation><tt:CertificateID>{escape(alias)}</tt:CertificateID>'
            f'<tt:SerialNum>{details["serialNumber"]}</tt:SerialNum>'
            f'<tt:Validity><tt:From>{begin}</tt:From><tt:Until>{end}</tt:Until></tt:Validity>'
            f'<tt:Extension><CertificateInformationExtension><CertificatePEM>{pem}</CertificatePEM>'
            '</CertificateInformationExtension></tt:Extension></tds:CertificateInformation>')


def delete(device, operation):
    alias = alias_of(device, operation)
    if any(account.get('Certificate') == alias for account in device['accounts'].values()):
        raise Refused('ter:OperationProhibited')
    del device['certificates'][alias]


CERTIFICATE_OPERATIONS = {
    'GetCertificateInformation': information,
    'LoadCACertificates': lambda device, operation: install(device, operation, with_key=False),
    'LoadCertificateWithPrivateKey': lambda device, operation: install(device, operation, with_key=True),
    'DeleteCertificates': delete,
}
