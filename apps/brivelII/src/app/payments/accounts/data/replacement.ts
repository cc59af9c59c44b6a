import type { AlertsService } from '@app/platform/data/alerts.service';

/** Who gets what went to an account that is given up: 0 after the last one, undefined when the person turned back. */
export async function chooseReplacement(
  alerts: AlertsService,
  others: { id: number; label: string }[],
): Promise<number | undefined> {
  const text = 'manageClub.accounts.manage';
  if (!others.length) {
    const isSure = await alerts.confirm(`${text}.remove`, `${text}.removeLast`, `${text}.removeNow`);
    return isSure ? 0 : undefined;
  }
  const list = others.map(({ id, label }, index) => ({ label, value: id, checked: index === 0 }));
  return alerts.choose(`${text}.remove`, `${text}.replaceWith`, list, `${text}.removeNow`);
}
