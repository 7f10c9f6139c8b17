/** The father bot: a chat in which anybody makes and manages bots. */
import { errorMessage } from '@tarvesk/basics';
import type { FatherEar } from '../bots.ts';
import type { createDialogue } from './dialogue.ts';

export const FATHER_LOGIN = 'tarveskfather';
export const FATHER_NAME = 'TarveskFather';

interface FatherNeeds {
  readonly answer: ReturnType<typeof createDialogue>;
  readonly userId: string;
  readonly log: (line: string) => void;
}

export function createFather({ answer, userId, log }: FatherNeeds): FatherEar {
  return (event, father) => {
    const { from } = event;
    if (event.kind !== 'text' || event.error || event.roomId || !from || from === userId) return;
    void answer(from, event.text)
      .then((reply) => father.send(from, reply))
      // The log doesn't get the answer's text, which may hold a token.
      .catch((error) => log(`⚠ TarveskFather: ответ не отправлен: ${errorMessage(error)}`));
  };
}
