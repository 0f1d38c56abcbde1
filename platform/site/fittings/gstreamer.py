"""Our GStreamer elements, in a folder of their own: GStreamer loads every library that it finds in one."""

SHOWN = [('GStreamer elements', None,
          './run gst-launch-1.0 audiotestsrc num-buffers=50 ! ivroaudiosink source-id=tone')]


def prepare(machine):
    folder = machine.folder('/run/gstreamer')
    for plug_in in (machine.build / 'lib').glob('libgst*.so'):
        machine.link(folder / 'plug-ins' / plug_in.name, plug_in)
    folder.chmod(0o1777)
    machine.environment.update(GST_PLUGIN_PATH=f'{folder}/plug-ins', GST_REGISTRY=f'{folder}/registry')
