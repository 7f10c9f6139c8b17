/** Changes the list of domains that this server serves. */
import { AppError } from '@tarvesk/basics';
import { blankList } from '../config/index.ts';
import type { AdministrationNeeds } from './needs.ts';

const DOMAIN = /^[a-z0-9.-]{1,253}$/;

export const createDomains = ({ settings, rules }: AdministrationNeeds) => ({
  /** Saves the list, which takes effect at the server's next start. */
  save(value: unknown): string[] {
    if (typeof value !== 'string' && !Array.isArray(value))
      throw new AppError('нужен массив domains', { status: 400 });
    const named = blankList(value)
      .map((domain) => domain.toLowerCase())
      .filter((domain) => DOMAIN.test(domain));
    const domains = named.includes(rules.domain) ? named : [rules.domain, ...named];
    settings.change((draft) => {
      draft.domains = domains;
    });
    return domains;
  },
});
