import type { CanMatchFn } from '@angular/router';

/** For pages of one record. Who opens a mistyped address isn't kept waiting for what nobody has. */
export const numericIdGuard: CanMatchFn = ({ path = '' }, segments) =>
  path.split('/').every((part, at) => !/^:\w+Id$/.test(part) || /^\d+$/.test(segments[at]?.path ?? ''));
