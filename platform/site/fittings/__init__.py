"""What each program brings to the site: a module here, with any of these.

    prepare(machine)   inside the site, before its boot: its files and variables (see private_machine.Machine)
    fill(site)         under ./run, once the site is up: something to try out, in a site that doesn't have it yet
    SHOWN              what ./run prints: [(program, its unit or None, an address or command that answers)];
                       "{web}" stands for the web server's address
"""

import importlib
import pathlib


def each(name):
    """What the modules have under this name, in the order of their own names."""
    paths = sorted(pathlib.Path(__file__).parent.glob('[!_]*.py'))
    modules = [importlib.import_module(f'fittings.{path.stem}') for path in paths]
    return [getattr(module, name) for module in modules if hasattr(module, name)]
