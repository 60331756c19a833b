#!/bin/sh
# Builds the presenter for both processors. Runs on macOS with the command line developer tools.
# Usage: build.sh [signing identity]; without one the applications are signed for this machine alone.
set -eu
cd "$(dirname "$0")"
for arch in arm64 x64; do
  app="darwin-$arch/quelvar Update Presenter.app"
  target=$([ "$arch" = x64 ] && echo x86_64 || echo arm64)-apple-macos11.0
  rm -rf "$app"
  mkdir -p "$app/Contents/MacOS"
  cp Info.plist "$app/Contents/Info.plist"
  xcrun swiftc -O -target "$target" main.swift -o "$app/Contents/MacOS/QuelvarUpdatePresenter"
  codesign --force --options runtime --sign "${1:--}" "$app"
done
