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
# A browser, a screen for windows, git for the changes that the desktop shows, and a look at what still runs.
bring chromium chromium
bring Xvfb xvfb
bring git git
bring pgrep procps
# Two other engines for the newcomer's journey, a proxy, and the first browser without windows, which takes half the time. The
# journeys do without one that the system hasn't got, and say so.
bring firefox-esr firefox-esr
bring WebKitWebDriver webkit2gtk-driver
bring chromium-headless-shell chromium-headless-shell
bring /usr/sbin/nginx nginx
