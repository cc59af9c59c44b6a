import { DAY_MS, MINUTE_MS } from '@common/time';
import type { ForwardedEmail, MailEventItem } from '@common/wire/manage-club';

export const mailLists = ['Sent', 'Opens', 'Bounced', 'NotSent', 'Complaints'] as const;
export type MailList = (typeof mailLists)[number];

/**
 * Each person stands once in a list, with the first thing that put them there. Where nobody knows how many were to get
 * it (`hasTarget`), who was left out counts as bounced.
 */
export function recipientLists(
  items: readonly MailEventItem[],
  hasTarget = true,
): Record<MailList, MailEventItem[]> {
  const those = (belongs: (item: MailEventItem) => boolean) => {
    const people = new Map<unknown, MailEventItem>();
    for (const item of items) {
      const person = item.userAccountId ?? item.obscuredUserName ?? item.id;
      if (belongs(item) && !people.has(person)) {
        people.set(person, item);
      }
    }
    return [...people.values()];
  };
  const wasHeld = ({ event, failed, reason = '', deliveryStatus }: MailEventItem) =>
    hasTarget && (event === 'email' ? !failed && !!deliveryStatus : reason.startsWith('suppress-'));
  return {
    Sent: those((item) => !wasHeld(item)),
    Opens: those(({ opened }) => !!opened),
    Bounced: those((item) => !!item.failed && !wasHeld(item)),
    NotSent: those(wasHeld),
    Complaints: those(({ event }) => event === 'complained'),
  };
}

const HALF_HOUR = 30 * MINUTE_MS;

/** The log of deliveries only goes back three weeks. */
export const isRecent = ({ sent }: Pick<ForwardedEmail, 'sent'>, now = Date.now()) =>
  sent > now - 21 * DAY_MS;

/** Whether the figures of an e-mail that only the log knows can be shown, read anew, or are lost. */
export function freshness(
  { targetSends, statsLastScanned = 0, sent }: ForwardedEmail,
  now = Date.now(),
): 'counted' | 'old' | 'none' {
  const isSettled = statsLastScanned > now - HALF_HOUR || statsLastScanned > sent + 5 * DAY_MS;
  if (targetSends || isSettled) return 'counted';
  return isRecent({ sent }, now) ? 'old' : 'none';
}

/** Never more than there are people, and in percent of them. */
export function opensOf({ webhookOpens, recipientCount }: ForwardedEmail): { count: number; share: number } {
  const count = Math.min(webhookOpens, recipientCount);
  return { count, share: recipientCount ? Math.round((100 * count) / recipientCount) : 0 };
}

/** "0.50": in percent of those who got it. */
export function complaintRate({ webhookSpamComplaints, webhookDelivered }: ForwardedEmail): string {
  const rate = webhookDelivered ? (100 * webhookSpamComplaints) / webhookDelivered : 0;
  const [whole, part = ''] = rate.toFixed(3).split('.');
  return `${whole}.${part.replace(/0$/, '')}`;
}
