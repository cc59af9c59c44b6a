import { filter, firstValueFrom, type Observable } from 'rxjs';

/** A value that is being loaded. It is `undefined` until it arrives, and `false` if that fails. */
export type Loadable<T> = T | false | undefined;

/** Waits until a stream has a value other than `undefined`. false, 0 and [] are values, too. */
export function firstDefinedValue<T>(stream: Observable<T>): Promise<Exclude<T, undefined>> {
  return firstValueFrom(stream.pipe(filter((value): value is Exclude<T, undefined> => value !== undefined)));
}
