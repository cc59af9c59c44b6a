import type { AlertsService } from '@app/platform/data/alerts.service';

/** Who gets what went to an account that is given up: 0 after the last one, undefined when the person turned back. */
export async function chooseReplacement(
  alerts: AlertsService,
  others: { id: number; label: string }[],
  /** The club's monthly payments go to the account. */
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
