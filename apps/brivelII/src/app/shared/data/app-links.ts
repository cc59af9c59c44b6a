import { escapeMarkup } from '@app/platform/data/markup';

/** The HTML of a link that opens something in the app. `target` is a code such as "settings:paymentsDue". */
export function internalLink(target: string, text: string): string {
  return `<a class="internalLink" data-link="${escapeMarkup(target)}">${escapeMarkup(text)}</a>`;
}

/** The HTML of a link to a page of the app. `path` is its path, such as "/app/fundraising". */
export function pageLink(path: string, text: string): string {
  return `<a class="internalLink" data-href="${escapeMarkup(path)}">${escapeMarkup(text)}</a>`;
}
