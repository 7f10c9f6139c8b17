/** A refusal that hosts tell apart by its code; the text is for the user. */
export const codedError = (code: string, text: string): Error & { code: string } =>
  Object.assign(new Error(text), { code });
