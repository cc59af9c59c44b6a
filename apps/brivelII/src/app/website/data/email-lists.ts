import type { ClubRecord } from '@common/wire/session';

/** Who gets what visitors write, as the form shows it. */
export interface EmailListRow {
  label: string;
  /** With commas between them. */
  emails: string;
  /** A key of the dictionary, or empty. */
  error: string;
  /** What is wrong, for the error. */
  piece: string;
}

const address = /^[\w.+'-]+@([\w-]+\.)+[\w-]{2,}$/;

export function rowsOf(lists: Record<string, string[]>): EmailListRow[] {
  return Object.entries(lists)
    .filter(([, emails]) => emails)
    .map(([label, emails]) => ({ label: label.trim(), emails: emails.join(', '), error: '', piece: '' }));
}

/** The rows with what is wrong in them, and the lists; none while something is. */
export function checkRows(rows: readonly EmailListRow[]): {
  rows: EmailListRow[];
  lists?: Record<string, string[]>;
} {
  const lists: Record<string, string[]> = {};
  const checked = rows.map((row, at): EmailListRow => {
    // The first list has no field for its name while it is the only one.
    const label = row.label.replace(/[^\p{L}\p{N}]/gu, '') || (!at && row.emails.trim() ? 'general' : '');
    if (!label) return { ...row, label, piece: '', error: at ? 'website.settings.noLabel' : '' };

    // The first list may be empty: then those who run the club get what visitors write.
    const isEmpty = !at && !row.emails.trim();
    const pieces = isEmpty ? [] : row.emails.split(',').map((piece) => piece.trim());
    const wrong = pieces.filter((piece) => !address.test(piece)).at(-1);
    // Two names may be the same once they are cleaned: then it is one list.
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

/** Who gets what visitors write: the names of the club's lists. Their addresses stay with the club. */
export function siteContacts({ club, sitesData }: Pick<ClubRecord, 'club' | 'sitesData'>): string[] {
  if (!club) return [];
  return Object.entries(sitesData?.clubEmail ?? {}).flatMap(([label, emails]) =>
    emails?.some((address) => address.trim()) ? [label] : [],
  );
}
