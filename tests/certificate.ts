/** Makes a certificate for a server under test. Programs that talk to the server have to be told to trust it. */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';

export function makeCertificate(folder: string, domain: string) {
  const [tlsKey, tlsCert] = [join(folder, 'key.pem'), join(folder, 'cert.pem')];
  execFileSync(
    'openssl',
    // biome-ignore format: one option a line hides what the command is
    ['req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-days', '2',
      '-subj', `/CN=${domain}`, '-addext', `subjectAltName=DNS:${domain}`, '-keyout', tlsKey, '-out', tlsCert],
    { stdio: 'ignore' },
  );
  return { tlsKey, tlsCert };
}
