#!/bin/sh
# Runs a command with a loopback interface and no other, if the user may do so. Test pages fail to load while the
# computer's addresses change, and what a test sends by mistake leaves no computer.
if unshare -n true 2>/dev/null; then set -- unshare -n sh -c 'ip link set lo up && exec "$@"' sh "$@"; fi
exec "$@"
