import type { PageLink } from '@app/home/data/goto-page.service';

/** Where people make pictures and videos of the club's matches. */
export const graphics: PageLink = { funcName: 'makeGraphic' };
