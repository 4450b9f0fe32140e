"""Looks at an image file with other people's readers.

look.py FILE PAGE PIXELS   prints the file's number of pages, the page's width, height and resolution, and writes its
                           pixels as rows of bytes (grey, or red, green, blue) to the file PIXELS
look.py FILE strip PIXELS  writes the compressed data of a TIFF file's first page
"""
import subprocess
import sys
import tempfile

from PIL import Image


def run(*command):
    result = subprocess.run(command, capture_output=True, text=True)
    # The suite's own layout has an entry that isn't usual for uncompressed pages.
    warnings = [line for line in result.stderr.splitlines() if "Unknown field with tag 292 " not in line]
    if result.returncode or warnings:
        sys.exit(" ".join(command) + ": " + result.stderr + result.stdout)
    return result.stdout


def main(name, page, pixels):
    image = None
    pages = 1
    dpi = 0
    if name.endswith(".pdf"):
        run("qpdf", "--check", name)
        with tempfile.TemporaryDirectory() as folder:
            run("pdfimages", "-png", name, folder + "/page")
            image = Image.open(folder + "/page-000.png")
            image.load()
        row = run("pdfimages", "-list", name).splitlines()[2].split()
        dpi = int(row[12])
    else:
        if name.endswith(".tif"):
            run("tiffinfo", name)
        image = Image.open(name)
        if page == "strip":
            with open(name, "rb") as file, open(pixels, "wb") as out:
                file.seek(image.tag_v2[273][0])
                out.write(file.read(image.tag_v2[279][0]))
            return
        pages = getattr(image, "n_frames", 1)
        image.seek(int(page))
        dpi = round(float(image.info["dpi"][0]))
    if image.mode not in ("L", "RGB"):
        image = image.convert("L")
    with open(pixels, "wb") as out:
        out.write(image.tobytes())
    print(pages, image.width, image.height, dpi)


main(*sys.argv[1:])
