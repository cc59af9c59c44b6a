import type { CanMatchFn } from '@angular/router';

/** Rejects addresses with invalid ids. Otherwise the page would wait for a record that can't exist. */
export const numericIdGuard: CanMatchFn = ({ path = '' }, segments) =>
  path.split('/').every((pathPart, index) => {
    const isIdParameter = /^:\w+Id$/.test(pathPart);
    const value = segments[index]?.path ?? '';
    return !isIdParameter || /^\d+$/.test(value);
  });
