#!/bin/sh
# Stands where the host expects the Python interpreter of the document worker. Its arguments name a module that isn't here.
here=$(dirname "$0")
exec "$here/../../node_modules/node/bin/node" "$here/main.ts"
