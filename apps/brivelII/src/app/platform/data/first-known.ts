import { filter, firstValueFrom, type Observable } from 'rxjs';

/** The first answer of a stream that starts without one. False, 0 and an empty list are answers. */
export function firstKnown<T>(stream: Observable<T | undefined | null>): Promise<T> {
  return firstValueFrom(
    stream.pipe(filter((value): value is T & {} => value !== undefined && value !== null)),
  );
}
