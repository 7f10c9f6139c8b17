/** Posts whose sender forgets them once they are answered. */
import type { Store } from '../../store/index.ts';
import { fedPost, type Route } from '../route.ts';

/** The answer waits until what the route changed is safe on the disk: after a power cut nobody would send it again. */
export const keptPost =
  ({ _together }: Pick<Store, '_together'>) =>
  (...[path, handle]: Parameters<typeof fedPost>): Route =>
    fedPost(path, async (request) => {
      const answer = await handle(request);
      // Nothing more to write: it shares the next wait for the disk, which covers all that was committed before.
      await _together(() => {});
      return answer;
    });
