import { isMailAddress } from '@common/mail-address';
import type { ClubRecord } from '@common/wire/session';

/** A row of the form with the email addresses for visitors' messages. */
export interface EmailListRow {
  label: string;
  /** The email addresses, separated by commas. */
  emails: string;
  /** The translation key of the error, or an empty text. */
  error: string;
  /** The invalid email address, which is shown in the error. */
  invalidEmail: string;
}

/** Converts the stored lists of email addresses into the rows of the form. */
export function toEmailListRows(lists: Record<string, string[]>): EmailListRow[] {
  return Object.entries(lists)
    .filter(([, emails]) => emails)
    .map(([label, emails]) => ({
      label: label.trim(),
      emails: emails.join(', '),
      error: '',
      invalidEmail: '',
    }));
}

/**
 * Checks the rows of the form. Returns them with their errors, and also the lists to save if there are no errors. With
 * `isEditing`, a row without an email address stays without an error, because the person may still be filling it in.
 * Otherwise, new rows that are still blank are left out.
 */
export function checkEmailLists(
  rows: readonly EmailListRow[],
  { isEditing = false } = {},
): {
  rows: EmailListRow[];
  lists?: Record<string, string[]>;
} {
  const lists: Record<string, string[]> = {};
  const isBlank = ({ label, emails }: EmailListRow) => !label.trim() && !emails.trim();
  const relevantRows = rows.filter((row, index) => isEditing || index === 0 || !isBlank(row));
  const checkedRows = relevantRows.map((row, index) => {
    const isFirstRow = index === 0;
    return checkRow(row, isFirstRow, lists);
  });
  const hasErrors = checkedRows.some(({ error }) => error);
  if (!hasErrors) return { rows: checkedRows, lists };

  const isUnfinished = (row: EmailListRow) => isEditing && !row.emails.trim();
  return { rows: checkedRows.map((row) => (isUnfinished(row) ? { ...row, error: '' } : row)) };
}

/** Checks a row of the form, and adds its valid email addresses to `lists`. Returns the row with its error. */
function checkRow(row: EmailListRow, isFirstRow: boolean, lists: Record<string, string[]>): EmailListRow {
  const isEmpty = !row.emails.trim();
  let label = row.label.replace(/[^\p{L}\p{N}]/gu, '');
  // While there is only one list, the form has no field for the list's name.
  if (!label && isFirstRow && !isEmpty) {
    label = 'general';
  }
  if (!label) {
    return { ...row, label, invalidEmail: '', error: isFirstRow ? '' : 'website.settings.noLabel' };
  }

  if (isEmpty && !isFirstRow) {
    return { ...row, label, invalidEmail: '', error: 'website.settings.noEmail' };
  }

  // The first list can be empty: the club's administrators get the messages then.
  const emails = isEmpty ? [] : row.emails.split(',').map((email) => email.trim());
  const validEmails = emails.filter(isMailAddress);
  const invalidEmail = emails.filter((email) => !isMailAddress(email)).at(-1);
  // Two names can become the same after special characters are removed. Their lists are merged then.
  lists[label] = [...new Set([...(lists[label] ?? []), ...validEmails])];
  return {
    ...row,
    label,
    invalidEmail: invalidEmail ?? '',
    error: invalidEmail === undefined ? '' : 'website.settings.wrongEmail',
  };
}

/**
 * The names of the lists, such as "general", from which visitors choose when they write to the club. The email
 * addresses in the lists aren't published.
 */
export function siteContacts({ club, sitesData }: Pick<ClubRecord, 'club' | 'sitesData'>): string[] {
  if (!club) return [];

  const lists = Object.entries(sitesData?.clubEmail ?? {});
  const usedLists = lists.filter(([, emails]) => emails?.some((email) => email.trim()));
  return usedLists.map(([name]) => name);
}
