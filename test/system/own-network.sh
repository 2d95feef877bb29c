#!/bin/sh
# Runs a command with a loopback interface and no other, if the user may do so. Test pages fail to load while the
# computer's addresses change, and what a test sends by mistake leaves no computer. X servers then get their own folder
# of sockets: they ask the network which ones are in use, and would replace those of the desktop.
if unshare -nm true 2>/dev/null; then
  set -- unshare -nm sh -c 'ip link set lo up && mkdir -p /tmp/.X11-unix &&
    mount -t tmpfs -o mode=1777 tmpfs /tmp/.X11-unix && exec "$@"' sh "$@"
fi
exec "$@"
