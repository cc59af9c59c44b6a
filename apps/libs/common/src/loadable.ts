import { filter, firstValueFrom, type Observable } from 'rxjs';

/** What is asked for: `undefined` until it is known, `false` when that failed, and all else is known, `[]` too. */
export type Loadable<T> = T | false | undefined;

/** Waits for the first answer of a stream that says `undefined` until it knows. false, 0 and [] are answers. */
export function firstDefinedValue<T>(stream: Observable<T>): Promise<Exclude<T, undefined>> {
  return firstValueFrom(stream.pipe(filter((value): value is Exclude<T, undefined> => value !== undefined)));
}
