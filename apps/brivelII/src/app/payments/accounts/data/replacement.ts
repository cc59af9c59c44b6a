import type { AlertsService } from '@app/platform/data/alerts.service';

/** Who gets what went to an account that is given up: 0 after the last one, undefined when the person turned back. */
export async function chooseReplacement(
  alerts: AlertsService,
  others: { id: number; label: string }[],
): Promise<number | undefined> {
  const alert = await alerts.create({
    header: 'manageClub.accounts.manage.remove',
    message: others.length
      ? 'manageClub.accounts.manage.replaceWith'
      : 'manageClub.accounts.manage.removeLast',
    inputs: others.map(({ id, label }, index) => ({
      ...{ type: 'radio', label, value: id, checked: index === 0 },
    })),
    buttons: [
      { text: 'Cancel', role: 'cancel' },
      { text: 'manageClub.accounts.manage.removeNow', role: 'remove' },
    ],
  });
  await alert.present();
  const { role, data } = await alert.onDidDismiss<{ values?: number }>();
  if (role !== 'remove') return undefined;
  return others.length ? data?.values : 0;
}
