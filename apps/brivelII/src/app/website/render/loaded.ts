import { filter, firstValueFrom, type Observable, timeout } from 'rxjs';

/** Rendering fails if data doesn't load within this time. An incomplete page must not be published. */
const LOAD_TIMEOUT_MS = 20_000;

/**
 * The error for data that can't be loaded. Its message is a translation key, which the webmaster sees in the list of
 * published pages.
 */
export const createLoadingError = (dataName: string): Error => {
  console.warn(`${dataName} could not be read`);
  return new Error('website.reason.unread');
};

/**
 * Returns the translation key of the reason why rendering failed. Other errors, such as those of the browser, get a
 * general reason.
 */
export function failureReasonKey(error: unknown): string {
  const isTranslationKey = error instanceof Error && /^website\.\S+$/.test(error.message);
  return isTranslationKey ? error.message : 'website.reason.unread';
}

/** Waits for the first value that isn't `undefined`. */
export function waitForData<T>(
  stream: Observable<T>,
  dataName = 'The data of the website',
): Promise<Exclude<T, undefined>> {
  const loadedValues = stream.pipe(
    filter((value): value is Exclude<T, undefined> => value !== undefined),
    timeout(LOAD_TIMEOUT_MS),
  );
  return firstValueFrom(loadedValues).catch(() => {
    throw createLoadingError(dataName);
  });
}
