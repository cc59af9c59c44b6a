import { filter, firstValueFrom, type Observable, timeout } from 'rxjs';

/** Nothing is drawn from half of the club's data: what doesn't come within this time fails. */
const LOADS = 20_000;

/** Fails the drawing. The webmaster reads why among what was published: these are keys of our texts. */
export const unread = (what: string): Error => {
  console.warn(`${what} could not be read`);
  return new Error('website.reason.unread');
};

/** Why something wasn't drawn, for the webmaster: what a browser says of a fault tells them nothing. */
export const reasonOf = (error: unknown): string =>
  error instanceof Error && /^website\.\S+$/.test(error.message) ? error.message : 'website.reason.unread';

/** The first answer of a stream that says `undefined` until it knows. */
export function loaded<T>(
  stream: Observable<T>,
  what = 'The data of the website',
): Promise<Exclude<T, undefined>> {
  const known = stream.pipe(
    filter((value): value is Exclude<T, undefined> => value !== undefined),
    timeout(LOADS),
  );
  return firstValueFrom(known).catch(() => {
    throw unread(what);
  });
}
