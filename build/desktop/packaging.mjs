/** How electron-builder makes installers of a desktop program that is laid out in its project folder. */
import { cpSync } from 'node:fs';
import { join } from 'node:path';

/** @type {import('electron-builder').Configuration} */
export default {
  // Only package.json is named here: `afterPack` copies the program's code as a whole, so that nothing is left out.
  files: ['package.json'],
  asar: false,
  npmRebuild: false,
  publish: null,
  // `npm run release` reads the version from the file's name.
  // biome-ignore lint/suspicious/noTemplateCurlyInString: electron-builder fills them
  artifactName: '${productName}-${version}-${arch}.${ext}',
  linux: { target: 'AppImage', category: 'Network', icon: 'build/icon.png' },
  mac: {
    target: 'dmg',
    category: 'public.app-category.social-networking',
    icon: 'build/icon.png',
    // Signs without a certificate. A program without any signature is called damaged by macOS, and no setting opens it.
    ...(!process.env.CSC_LINK && !process.env.CSC_NAME && { identity: '-' }),
  },
  win: { target: 'nsis', icon: 'build/icon.ico' },

  /** Copies the code before the program is signed. It stays plain files: the homeserver's Node.js can't read an archive. */
  afterPack({ packager, appOutDir }) {
    cpSync(packager.projectDir, join(packager.getResourcesDir(appOutDir), 'app'), { recursive: true });
  },
};
