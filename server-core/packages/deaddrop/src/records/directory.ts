/** The homeservers that have announced themselves, so that others find them without any configuration. */
import { type ServerRecord, verifyServerRecord } from '@tarvesk/network';
import { RecordBook, type RecordBookOptions, type RecordKind } from './record-book.ts';

const HOMESERVERS: RecordKind<ServerRecord> = {
  idOf: ({ domain }) => domain,
  verify: verifyServerRecord,
  // A domain keeps the key under which it first came.
  mayFollow: (held, next) => held.keys.ed === next.keys.ed,
  max: 50_000,
};

export class Directory extends RecordBook<ServerRecord> {
  constructor(options: RecordBookOptions) {
    super(HOMESERVERS, options);
  }
}
