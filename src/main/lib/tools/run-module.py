# Does what `python -m NAME` does, but looks for the module in the present folder only after all other places
# (`python-module.ts`).
import os
import runpy
import sys
from importlib.machinery import PathFinder
from importlib.util import find_spec


def prepare():
    name = sys.argv.pop(1)
    if getattr(sys.flags, "safe_path", sys.flags.isolated):
        return name
    # This script's own folder.
    del sys.path[0]
    try:
        spec = find_spec(name)
        # A package of that name may have nothing to run. It isn't loaded yet, since it may need what lies here.
        if spec and spec.submodule_search_locations is not None:
            spec = PathFinder.find_spec(name + ".__main__", spec.submodule_search_locations)
        is_installed = spec is not None
    except ImportError:
        is_installed = False
    if is_installed:
        sys.path.append(os.getcwd())
        return name
    sys.path.insert(0, os.getcwd())
    # An installed package with the same name may have been read on the way.
    package = name.split(".")[0]
    for module in [one for one in sys.modules if one.split(".")[0] == package]:
        del sys.modules[module]
    return name


runpy._run_module_as_main(prepare())
