import { type Markup, markup } from '@app/platform/data/markup';

/** Fills a gap in a text, until `insertBoldValue()` puts the real value there. */
export const BOLD_VALUE = '|';

/** Replaces `BOLD_VALUE` in a text by a value in bold type. */
export function insertBoldValue(text: string, value: string): Markup {
  const [textBefore = '', textAfter = ''] = text.split(BOLD_VALUE);
  return markup`${textBefore}<strong>${value}</strong>${textAfter}`;
}
