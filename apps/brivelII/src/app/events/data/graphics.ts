import type { PageLink } from '@app/home/data/goto-page.service';

/** A link to the tool that makes pictures and videos of the club's matches. */
export const graphicsLink: PageLink = { funcName: 'makeGraphic' };
