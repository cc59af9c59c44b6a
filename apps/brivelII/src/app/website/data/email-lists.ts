import type { ClubRecord } from '@common/wire/session';

/** A row of the form with the email addresses for visitors' messages. */
export interface EmailListRow {
  label: string;
  /** The email addresses, separated by commas. */
  emails: string;
  /** A translation key, or an empty text. */
  error: string;
  /** The invalid email address, which is shown in the error. */
  piece: string;
}

const address = /^[\w.+'-]+@([\w-]+\.)+[\w-]{2,}$/;

export function rowsOf(lists: Record<string, string[]>): EmailListRow[] {
  return Object.entries(lists)
    .filter(([, emails]) => emails)
    .map(([label, emails]) => ({ label: label.trim(), emails: emails.join(', '), error: '', piece: '' }));
}

/** Returns the rows with their errors, and the lists if there are none. */
export function checkRows(rows: readonly EmailListRow[]): {
  rows: EmailListRow[];
  lists?: Record<string, string[]>;
} {
  const lists: Record<string, string[]> = {};
  const checked = rows.map((row, at): EmailListRow => {
    // While there is only one list, it has no field for its name.
    const label = row.label.replace(/[^\p{L}\p{N}]/gu, '') || (!at && row.emails.trim() ? 'general' : '');
    if (!label) return { ...row, label, piece: '', error: at ? 'website.settings.noLabel' : '' };

    // If the first list is empty, the club's administrators get the messages.
    const isEmpty = !at && !row.emails.trim();
    const pieces = isEmpty ? [] : row.emails.split(',').map((piece) => piece.trim());
    const wrong = pieces.filter((piece) => !address.test(piece)).at(-1);
    // Two names can become the same after special characters are removed. Their lists are merged then.
    lists[label] = [...new Set([...(lists[label] ?? []), ...pieces.filter((piece) => address.test(piece))])];
    return {
      ...row,
      label,
      piece: wrong ?? '',
      error: wrong === undefined ? '' : 'website.settings.wrongEmail',
    };
  });
  return checked.some(({ error }) => error) ? { rows: checked } : { rows: checked, lists };
}

/** The names of the lists for visitors' messages. The addresses aren't published. */
export function siteContacts({ club, sitesData }: Pick<ClubRecord, 'club' | 'sitesData'>): string[] {
  if (!club) return [];
  return Object.entries(sitesData?.clubEmail ?? {}).flatMap(([label, emails]) =>
    emails?.some((address) => address.trim()) ? [label] : [],
  );
}
