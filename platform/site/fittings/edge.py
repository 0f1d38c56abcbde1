"""The edge API. The leader's stand-in gives a new site its devices and zones."""

SHOWN = [('zoa-edge-api', 'zoa-edge-api.service', '{web}/quirn/zoa-dezu/api/v1.4/volumeControllers')]
