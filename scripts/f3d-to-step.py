"""Turns a Fusion 360 archive into a STEP file: FreeCADCmd f3d-to-step.py INPUT OUTPUT

FreeCADCmd would open every file that its command line names, and then wait for commands: each way out ends it.
"""
import sys

import FreeCAD
import Part


def fail(message):
    sys.stderr.write(message + "\n")
    sys.exit(1)


def import_into(document, path):
    # Add-ons register the formats that they read; FreeCAD itself doesn't know this one.
    importers = FreeCAD.getImportType("f3d")
    importer = __import__(importers[0]) if importers else Part
    importer.insert(path, document.Name)


def convert(source, target):
    document = FreeCAD.newDocument("conv")
    try:
        import_into(document, source)
    except Exception as error:
        fail("ERROR: failed to import f3d file: %s" % error)
    shapes = [item.Shape for item in document.Objects if hasattr(item, "Shape") and not item.Shape.isNull()]
    if not shapes:
        fail("ERROR: no shapes found in f3d file")
    shape = shapes[0] if len(shapes) == 1 else Part.makeCompound(shapes)
    shape.exportStep(target)


# Some versions put the program's own name in front of the script's.
if len(sys.argv) < 3:
    fail("ERROR: usage: FreeCADCmd f3d-to-step.py INPUT OUTPUT")
convert(*sys.argv[-2:])
print("OK", flush=True)
sys.exit(0)
