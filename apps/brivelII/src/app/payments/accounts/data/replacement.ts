import type { AlertsService } from '@app/platform/data/alerts.service';

/**
 * Before an account is removed, lets the user choose the one that replaces it. Returns 0 if there is no other account,
 * and undefined if the user cancels.
 */
export async function chooseReplacementAccount(
  alerts: AlertsService,
  otherAccounts: { id: number; label: string }[],
  /** Whether the account receives the club's monthly payments. */
  isAutoPayAccount: boolean,
): Promise<number | undefined> {
  const textPrefix = 'manageClub.accounts.manage';
  if (!otherAccounts.length) {
    const question = `${textPrefix}.${isAutoPayAccount ? 'removeLastAutoPay' : 'removeLast'}`;
    const isSure = await alerts.confirm(`${textPrefix}.remove`, question, `${textPrefix}.removeNow`);
    return isSure ? 0 : undefined;
  }
  const choices = otherAccounts.map(({ id, label }, index) => ({ label, value: id, checked: index === 0 }));
  return alerts.choose(
    `${textPrefix}.remove`,
    `${textPrefix}.replaceWith`,
    choices,
    `${textPrefix}.removeNow`,
  );
}
