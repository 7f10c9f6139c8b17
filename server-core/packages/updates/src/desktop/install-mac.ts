/** Replaces a macOS application from outside, once it has ended. */

/**
 * Gets package, work folder and bundle as arguments: a folder's name could run as a command if it were written into the
 * script. The old application stays until the new one lies complete beside it, and opens again if anything fails.
 */
export const INSTALL_SCRIPT = `#!/bin/bash
set -eE
package=$1 work=$2 bundle=$3
next=$bundle.new old=$bundle.old mounted=

detach() { if [ "$mounted" ]; then hdiutil detach "$work/mnt" -quiet || true; fi; }
give_up() {
  trap - ERR
  rm -rf "$next"
  [ -d "$bundle" ] || mv "$old" "$bundle"
  detach
  open "$bundle"
  exit 1
}
trap give_up ERR

sleep "\${WAIT:-1}"
case $package in
  *.[dD][mM][gG])
    mkdir -p "$work/mnt"
    hdiutil attach "$package" -nobrowse -noautoopen -mountpoint "$work/mnt"
    mounted=yes
    fresh=$(find "$work/mnt" -maxdepth 2 -type d -name '*.app' | head -n 1) ;;
  *)
    ditto -x -k "$package" "$work"
    fresh=$(find "$work" -maxdepth 3 -type d -name '*.app' | head -n 1) ;;
esac
if [ -z "$fresh" ]; then
  detach
  open "$package"
  exit
fi

rm -rf "$next" "$old"
ditto "$fresh" "$next"
[ -d "$next/Contents/MacOS" ]
xattr -dr com.apple.quarantine "$next" || true
codesign --force --deep --sign - "$next" || true
mv "$bundle" "$old"
mv "$next" "$bundle"
detach
open "$bundle"
rm -rf "$old"
`;

/** The application's bundle. Undefined for a program that runs outside one, as during development. */
export const bundleOf = (execPath: string): string | undefined =>
  /^(.+)\/Contents\/MacOS\/[^/]+$/.exec(execPath)?.[1];
