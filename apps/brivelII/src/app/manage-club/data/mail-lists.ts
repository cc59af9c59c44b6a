import { DAY_MS, MINUTE_MS } from '@common/time';
import type { ForwardedEmail, MailEventItem } from '@common/wire/manage-club';

export const mailLists = ['Sent', 'Opens', 'Bounced', 'NotSent', 'Complaints'] as const;
export type MailList = (typeof mailLists)[number];

/**
 * The recipients of an email by what happened to it. Each person is in a list only once. Without `hasTarget`, people to
 * whom the email wasn't sent count as bounced.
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

/** Whether the delivery log still contains the email. It goes back three weeks. */
export const isInDeliveryLog = ({ sent }: Pick<ForwardedEmail, 'sent'>, now = Date.now()) =>
  sent > now - 21 * DAY_MS;

/**
 * Whether the figures of an email are complete ("counted"), can be read again ("old"), or aren't available any more
 * ("none").
 */
export function figuresState(
  { targetSends, statsLastScanned = 0, sent }: ForwardedEmail,
  now = Date.now(),
): 'counted' | 'old' | 'none' {
  const isSettled = statsLastScanned > now - HALF_HOUR || statsLastScanned > sent + 5 * DAY_MS;
  if (targetSends || isSettled) return 'counted';
  return isInDeliveryLog({ sent }, now) ? 'old' : 'none';
}

/**
 * How many recipients have opened the email, also as a percentage. One person may open it several times, so the number
 * is limited to that of the recipients.
 */
export function countOpens({ webhookOpens, recipientCount }: ForwardedEmail): {
  count: number;
  share: number;
} {
  const count = Math.min(webhookOpens, recipientCount);
  return { count, share: recipientCount ? Math.round((100 * count) / recipientCount) : 0 };
}

/** The percentage of recipients who reported the email as spam, such as "0.50". */
export function complaintRate({ webhookSpamComplaints, webhookDelivered }: ForwardedEmail): string {
  const rate = webhookDelivered ? (100 * webhookSpamComplaints) / webhookDelivered : 0;
  const [whole, part = ''] = rate.toFixed(3).split('.');
  return `${whole}.${part.replace(/0$/, '')}`;
}
