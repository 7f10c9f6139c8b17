/**
 * Where releases come from and who signs them. The maintainers of a new network set both here before their first
 * release. `npm run release` adds the key that it signs with.
 */
export const BUILD_SETTINGS = {
  /** Scheme and host of the three update mirrors. */
  mirrors: {
    download: 'https://download.tarvesk.example',
    world: 'https://world.tarvesk.example',
    ru: 'https://ru.tarvesk.example',
  },
  /** The mirror's host in settings files of early releases. */
  formerMirror: 'https://updates.tarvesk.example',
  /**
   * Where nodes find the first addresses of the network: the name of a DNS text record, and the address of a document.
   */
  bootstrap: {
    txtName: 'boot.tarvesk.example',
    url: 'https://tarvesk.example/.well-known/tarvesk-boot.json',
  },
  /** The wallet service tells nodes at this address how many copies the distributed drive should keep. */
  driveEconomyUrl: 'https://bank.tarvesk.example/api/drive/econ',
  /** Pages that the desktop application opens in the browser. */
  pages: {
    changelog: 'https://tarvesk.example/changelog',
    changelogRu: 'https://ru.tarvesk.example/changelog',
    cloudflareToken: 'https://tarvesk.example/help/cloudflare-token',
  },
  /** The maintainers' release keys (Ed25519, hex), the present one first. The one below is a placeholder. */
  updateKeys: ['7952a9d9d84850f6c0f13776676be687a45ff5a54935ae8e35146857edea9843'],
};
