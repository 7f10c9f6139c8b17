/** Older names of what `@tarvesk/wire` offers; new code imports from there. */
export {
  cutOr,
  type Fields as Json,
  fieldsOf as record,
  isFields as isRecord,
  listOf as list,
  nonEmpty,
  numberOr,
  textOr,
  textsOf as texts,
} from '@tarvesk/wire';
export { messageOf } from './errors.ts';
