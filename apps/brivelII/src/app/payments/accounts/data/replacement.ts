import type { AlertsService } from '@app/platform/data/alerts.service';

/**
 * Before an account is removed, lets the user choose the one that replaces it. Returns 0 if there is no other account,
 * and undefined if the user cancels.
 */
export async function chooseReplacementAccount(
  alerts: AlertsService,
  others: { id: number; label: string }[],
  /** Whether the account receives the club's monthly payments. */
  collectsMonthly: boolean,
): Promise<number | undefined> {
  const text = 'manageClub.accounts.manage';
  if (!others.length) {
    const consequences = `${text}.${collectsMonthly ? 'removeLastAutoPay' : 'removeLast'}`;
    const isSure = await alerts.confirm(`${text}.remove`, consequences, `${text}.removeNow`);
    return isSure ? 0 : undefined;
  }
  const list = others.map(({ id, label }, index) => ({ label, value: id, checked: index === 0 }));
  return alerts.choose(`${text}.remove`, `${text}.replaceWith`, list, `${text}.removeNow`);
}
