/** Finds out which site sends a request, and checks its secret. */
import type { IncomingMessage } from 'node:http';
import { textEqual } from '@tarvesk/crypto/bytes';
import type { Kept, Site, Tables } from '../records.ts';
import { sha } from '../secrets.ts';
import type { Form } from './form.ts';

export interface Caller {
  id: string;
  site: Kept<Site>;
}

const WRONG = { refused: 'Неверный client_id или секрет' };
const BASIC = 'Basic ';

/** Reads name and secret of the site. Those in the header count before those in the form. */
function credentials(request: IncomingMessage, form: Form): [id: string, secret: string] {
  const { authorization = '' } = request.headers;
  if (authorization.startsWith(BASIC)) {
    try {
      const text = Buffer.from(authorization.slice(BASIC.length), 'base64').toString('utf8');
      const [id = '', secret = ''] = text.split(':').map(decodeURIComponent);
      return [id, secret];
    } catch {
      // The header can't be read. The site may have put its name and secret into the form as well.
    }
  }
  return [form.client_id ?? '', form.client_secret ?? ''];
}

export function clientAuth(
  request: IncomingMessage,
  form: Form,
  { sites }: Pick<Tables, 'sites'>,
): Caller | { refused: string } {
  const [id, secret] = credentials(request, form);
  const site = sites.get(id);
  if (!site) return WRONG;
  if (site.blocked) return { refused: 'Сайт заблокирован администратором' };
  if (site.secretHash && !textEqual(sha(secret), site.secretHash)) return WRONG;
  return { id, site };
}
