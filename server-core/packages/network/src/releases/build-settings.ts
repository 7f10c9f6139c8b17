/**
 * Where releases come from and who signs them. A network of its own sets both here before it makes its first release;
 * the making of a release adds the key that it signs with.
 */
export const BUILD_SETTINGS = {
  /** Scheme and host of the three update mirrors. */
  mirrors: {
    download: 'https://download.tarvesk.example',
    world: 'https://world.tarvesk.example',
    ru: 'https://ru.tarvesk.example',
  },
  /** A host that early settings files still name. */
  formerMirror: 'https://updates.tarvesk.example',
  /** Where nodes find the first addresses of the network: the name of a DNS text, and a document. */
  bootstrap: {
    txtName: 'boot.tarvesk.example',
    url: 'https://tarvesk.example/.well-known/tarvesk-boot.json',
  },
  /** What the wallet service says about the copies of the distributed drive. */
  driveEconomyUrl: 'https://bank.tarvesk.example/api/drive/econ',
  /** Pages that the desktop application opens in the browser. */
  pages: {
    changelog: 'https://tarvesk.example/changelog',
    changelogRu: 'https://ru.tarvesk.example/changelog',
    cloudflareToken: 'https://tarvesk.example/help/cloudflare-token',
  },
  /** The maintainers' release keys (Ed25519, hex), the present one first. Nobody has the private half of this one. */
  updateKeys: ['7952a9d9d84850f6c0f13776676be687a45ff5a54935ae8e35146857edea9843'],
};
