import { writeSecret } from '../lib/system/secrets.ts';

/** `npm start` brings its own site with an account on it; the user is signed in there from the first second. */
export async function signInForDevelopment(): Promise<void> {
  const { QUORVEX_DEV_ACCOUNT_KEY: key } = process.env;
  if (!PACKAGED_BUILD && key) await writeSecret('quorvex_api_key', key);
}
