"""The content store and the scheduler."""

import sample

SHOWN = [
    ('trackvault', 'trackvault.service', '{web}/quirn/trackvault/v1/state/players'),
    ('cuecaster', 'cuecaster.service', '{web}/quirn/cuecaster/configuration/schedules'),
]

fill = sample.fill
