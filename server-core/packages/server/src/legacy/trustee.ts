/**
 * The trustees' side of the digital legacy. Keeps the duties of trustees on this server, and passes their answers on to
 * the owner's server.
 */
import { refusal } from '@tarvesk/basics';
import { Reply } from '@tarvesk/service';
import { asText, FEDERATION, type Fields, fieldsOf, isFields } from '@tarvesk/wire';
import { peerPays } from '../accounts/intake.ts';
import { createOvertaken, type Sent } from '../federation/index.ts';
import { uidRe } from './configure.ts';
import type { LegacyResponder } from './respond.ts';
import type { LegacyParts } from './types.ts';

const ANSWER_TIMEOUT_MS = 20_000;
/** How many characters a duty from another server may have. Most have about a thousand. */
const MAX_DUTY = 8 * 1024;

export function createTrusteeSide(needs: LegacyParts & { responder: LegacyResponder }) {
  const { store, intake, rules, federation, delivery, duties, responder, now } = needs;
  const isOvertaken = createOvertaken(now);

  async function answerHere(owner: string, from: string, action: string, diedOn: unknown): Promise<object> {
    const letter = action === 'sealed' ? responder.legacySealedFromTomb(owner, from) : null;
    return letter ?? responder.legacyRespond(owner, from, action, diedOn);
  }

  return {
    listDuties: store.listDuties,

    /** Passes a trustee's answer on to the owner's server, which may be this one. */
    async answer(from: string, { owner, action: sent, diedOn = null }: Fields): Promise<object> {
      if (typeof owner !== 'string' || !uidRe.test(owner)) throw refusal('Неверный владелец');
      const action = asText(sent);
      if (rules.isLocal(owner)) return answerHere(owner, from, action, diedOn);
      const path = `${FEDERATION}legacy-respond`;
      const question = { owner, from, action, diedOn };
      const reply = await federation.federationAsk(
        rules.domainOf(owner) ?? '',
        path,
        question,
        ANSWER_TIMEOUT_MS,
      );
      if (!reply) throw refusal('Сервер владельца недоступен — попробуйте позже', 502);
      return new Reply(reply.status, fieldsOf(reply.data));
    },

    /**
     * Takes news for a trustee of this server. It comes from the owner's server, and `origin` is the server that has
     * signed it.
     */
    receiveEvent(
      origin: string | null,
      { to, owner, ev: sentEv, duty: sentDuty, adminNote, why }: Fields,
      sent: Sent | null,
    ): void {
      if (typeof to !== 'string' || !rules.isLocal(to) || typeof owner !== 'string') {
        throw refusal('Не тот сервер');
      }
      if (!federation.fedFromOk(origin, owner)) throw refusal('Владелец не с сервера-подписанта', 403);
      if (delivery.recipientGone(to)) throw refusal('Нет такого пользователя', 410, 'user-deleted');

      // A late event is dropped. Each event has the whole duty, so an old one could bring back a duty that was taken
      // from the trustee since.
      if (isOvertaken(`${to} ${owner}`, sent)) return;

      const duty = { ...(isFields(sentDuty) && sentDuty), owner };
      if (JSON.stringify(duty).length > MAX_DUTY) throw refusal('Слишком большая запись', 413);
      const ev = asText(sentEv) || 'update';
      if (ev === 'removed') store.delDuty(to, owner);
      else {
        intake.records.take(peerPays(origin ?? '', owner), duty);
        store.putDuty(to, owner, duty);
      }

      duties.legacyEvLocal(to, {
        ev,
        owner,
        duty,
        ...(adminNote !== undefined && { adminNote: asText(adminNote) || null }),
        ...(why !== undefined && { why: asText(why) }),
      });
    },

    /** Takes the answer of a trustee on another server about an owner on this one. */
    async receiveAnswer(origin: string | null, { owner, from, action, diedOn }: Fields): Promise<object> {
      if (typeof from !== 'string' || typeof owner !== 'string') throw refusal('Неверный запрос');
      if (!federation.fedFromOk(origin, from)) throw refusal('Отправитель не с сервера-подписанта', 403);
      return answerHere(owner, from, asText(action), diedOn ?? null);
    },
  };
}
