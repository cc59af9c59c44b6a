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
  const wasNotSent = (item: MailEventItem) => hasTarget && wasHeldBack(item);
  return {
    Sent: onePerRecipient(items.filter((item) => !wasNotSent(item))),
    Opens: onePerRecipient(items.filter(({ opened }) => opened)),
    Bounced: onePerRecipient(items.filter((item) => item.failed && !wasNotSent(item))),
    NotSent: onePerRecipient(items.filter(wasNotSent)),
    Complaints: onePerRecipient(items.filter(({ event }) => event === 'complained')),
  };
}

/** Whether the server didn't even try to send the email. Reports store this in another way than the delivery log. */
function wasHeldBack({ event, failed, reason = '', deliveryStatus }: MailEventItem): boolean {
  const isFromReport = event === 'email';
  if (isFromReport) return !failed && !!deliveryStatus;
  return reason.startsWith('suppress-');
}

/** Returns the first item of each recipient. */
function onePerRecipient(items: readonly MailEventItem[]): MailEventItem[] {
  const firstItems = new Map<unknown, MailEventItem>();
  for (const item of items) {
    const recipient = item.userAccountId ?? item.obscuredUserName ?? item.id;
    if (!firstItems.has(recipient)) {
      firstItems.set(recipient, item);
    }
  }
  return [...firstItems.values()];
}

const HALF_HOUR_MS = 30 * MINUTE_MS;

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
  const wasJustCounted = statsLastScanned > now - HALF_HOUR_MS;
  const wasCountedAfterFiveDays = statsLastScanned > sent + 5 * DAY_MS;
  if (targetSends || wasJustCounted || wasCountedAfterFiveDays) return 'counted';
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
  const share = recipientCount ? Math.round((100 * count) / recipientCount) : 0;
  return { count, share };
}

/** The percentage of recipients who reported the email as spam, with two or three decimals, such as "0.50". */
export function complaintRate({ webhookSpamComplaints, webhookDelivered }: ForwardedEmail): string {
  const rate = webhookDelivered ? (100 * webhookSpamComplaints) / webhookDelivered : 0;
  const rateWithThreeDecimals = rate.toFixed(3);
  return rateWithThreeDecimals.replace(/0$/, '');
}
