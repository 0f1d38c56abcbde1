"""The site's configuration, and the batches that change it. Knows no socket; paths name list elements by id."""

import json
import os
import uuid

COLLECTIONS = ['sites', 'devices', 'zones', 'sinks', 'sources', 'sourceSelections', 'destinationConfigs',
               'externalSources', 'classSettings']


class Invalid(Exception):
    """A batch that doesn't hold."""


def reference(id):
    return {'type': 'reference', 'id': id}


def replace_file(path, text):
    temporary = path.with_name(f'.{path.name}.new')
    temporary.write_text(text)
    os.replace(temporary, path)


class Configuration:
    """`records` is {collection: {id: record}}, in the file's order."""

    def __init__(self, path, text):
        self._path = path
        self._take(text)

    def _take(self, text):
        public = json.loads(text)['public']
        self.records = {name: {record['id']: record for record in public[name]} for name in COLLECTIONS}
        self._text = text

    @property
    def site_id(self):
        return next(iter(self.records['sites']), 'none')

    def public(self):
        return {name: list(records.values()) for name, records in self.records.items()}

    def save(self):
        text = json.dumps({'public': self.public()}, ensure_ascii=False, separators=(',', ':'))
        replace_file(self._path, text)
        self._text = text

    def apply(self, batch):
        """Whole or not at all, and in the file when it returns. Gives the changes to announce: path and JSON text."""
        changes = []
        try:
            for entry in batch:
                # As they are now: a later entry may change the same record again.
                changes += [(change['path'], json.dumps(change)) for change in self._apply(**entry)]
            self.save()
        except (Invalid, OSError, TypeError, AttributeError, ValueError) as fault:
            self._take(self._text)
            raise Invalid(str(fault)) from None
        return changes

    def _apply(self, op, path, value=None):
        _, collection, id, *inside = path.split('/')
        if op not in ('add', 'replace', 'remove') or collection not in self.records or len(inside) > 2:
            raise Invalid(f'Cannot {op} {path}')
        records = self.records[collection]
        if op == 'add' and not inside:
            return self._add(collection, id, value)
        if id not in records:
            raise Invalid(f'/{collection}/{id} does not exist')
        if not inside:
            return self._remove(collection, id) if op == 'remove' else self._replace(collection, id, value)
        record, member = records[id], inside[0]
        record[member] = value if len(inside) == 1 else with_element(record.get(member), op, inside[1], value)
        return [{'op': 'replace', 'path': f'/{collection}/{id}/{member}', 'value': record[member]}]

    def _add(self, collection, id, value):
        if id in self.records[collection]:
            raise Invalid(f'/{collection}/{id} exists already')
        filled = {'zones': {'site': reference(self.site_id)},
                  'destinationConfigs': {'sourceSelections': [], 'classSettings': []}}.get(collection, {})
        record = self.records[collection][id] = {**filled, **value, 'id': str(uuid.UUID(id))}
        return [{'op': 'add', 'path': f'/{collection}/{id}', 'value': record}]

    def _replace(self, collection, id, value):
        record = self.records[collection][id] = {**value, 'id': id}
        return [{'op': 'replace', 'path': f'/{collection}/{id}', 'value': record}]

    def _remove(self, collection, id):
        del self.records[collection][id]
        changes = [{'op': 'remove', 'path': f'/{collection}/{id}'}]
        for config in self.records['destinationConfigs'].values() if collection == 'sourceSelections' else ():
            if any(selection['id'] == id for selection in config['sourceSelections']):
                changes += self._apply('remove', f'/destinationConfigs/{config["id"]}/sourceSelections/{id}')
        return changes


def with_element(elements, op, name, value):
    if op == 'add' and name == '-':
        return [*elements, value]
    others = [element for element in elements if element['id'] != name]
    if op != 'remove' or len(others) == len(elements):
        raise Invalid(f'Cannot {op} the element {name}')
    return others
