/** The features of this folder. */
import { siteSignIn } from './site-sign-in.ts';

export const siteSignInFeatures = [siteSignIn] as const;
