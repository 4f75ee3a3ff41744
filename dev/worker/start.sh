#!/bin/sh
# The host starts this script instead of the document worker's Python interpreter. The arguments are ignored, because
# they name a Python module that doesn't exist here.
here=$(dirname "$0")
exec "$here/../../node_modules/.bin/node" "$here/main.ts"
