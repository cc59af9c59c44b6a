import type { CanMatchFn } from '@angular/router';

/** Rejects addresses with invalid ids. Otherwise the page would wait for a record that can't exist. */
export const numericIdGuard: CanMatchFn = ({ path = '' }, segments) =>
  path.split('/').every((part, at) => !/^:\w+Id$/.test(part) || /^\d+$/.test(segments[at]?.path ?? ''));
