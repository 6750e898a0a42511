"""Turns the opened Blender project into a binary glTF file: blender --background INPUT --python blend-to-glb.py -- OUTPUT"""
import sys

import bpy


def fail(message):
    sys.stderr.write(message + "\n")
    sys.exit(1)


arguments = sys.argv[sys.argv.index("--") + 1 :] if "--" in sys.argv else []
if not arguments:
    fail("ERROR: usage: blender --background INPUT --python blend-to-glb.py -- OUTPUT")
try:
    bpy.ops.export_scene.gltf(filepath=arguments[0], export_format="GLB")
except Exception as error:
    fail("ERROR: glTF export failed: %s" % error)
print("OK", flush=True)
