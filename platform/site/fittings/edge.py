"""The edge API. The leader's stand-in gives a new site its devices and zones."""

SHOWN = [('zoa-edge-api', 'zoa-edge-api.service', '{web}/quirn/zoa-dezu/api/v1.4/volumeControllers')]


def fill(site):
    """A microphone at the last device pages into every zone. Only once: what its user made of it stays."""
    filled = site.directory / 'has-paging-sample'
    if filled.exists():
        return
    targets = site.expect('zoa-dezu', 'GET', '/internal/targets').json()
    devices, zones = ([target['id'] for target in targets if target['type'] == kind]
                      for kind in ('device', 'physicalZone'))
    site.expect('zoa-dezu', 'POST', '/internal/pagingSources', {
        'type': 'lineIn', 'niceName': 'Reception desk', 'owner': 'sample', 'prio': 'automatic',
        'options': {'deviceId': devices[-1], 'destinations': {'physicalZones': zones, 'devices': []}}})
    filled.touch()
