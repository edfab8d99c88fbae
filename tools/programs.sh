#!/usr/bin/env bash
# Installs the programs that the journeys use, on Debian or Ubuntu, as root.
export DEBIAN_FRONTEND=noninteractive
updated=
bring() { # name of the program, name of its package
  command -v "$1" >/dev/null && return
  [ "$updated" ] || apt-get update -qq
  updated=yes
  echo "Installing $2…"
  apt-get install -y -qq "$2" >/dev/null 2>&1 || echo "There is no $2 here."
}
# A browser, a virtual screen for its windows, git for the desktop's list of changed files, and pgrep to find programs that should
# have ended.
bring chromium chromium
bring Xvfb xvfb
bring git git
bring pgrep procps
# Firefox and WebKit, Chromium in a version without windows, which takes half the time, and a proxy. Without Firefox, WebKit or
# the proxy, `npm test` skips the journeys that need it, and says so.
bring firefox-esr firefox-esr
bring WebKitWebDriver webkit2gtk-driver
bring chromium-headless-shell chromium-headless-shell
if [ ! -x /usr/sbin/nginx ]; then
  bring /usr/sbin/nginx nginx
  # Its package also starts a web server on port 80, now and at each start of the machine. The journeys start their own.
  systemctl disable --now nginx >/dev/null 2>&1
fi
