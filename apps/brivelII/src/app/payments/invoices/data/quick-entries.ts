import { isUpcoming } from '@common/events';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import type { Refusal } from './refusals';

/** The types of fees, with the names that the pages for team payments use. */
export type FeeKind =
  'matchFee' | 'social' | 'training' | 'fine' | 'memberships' | 'passes' | 'fixed' | 'donation';

/** A shortcut for charging members with one type of fee, or for reviewing its payments. */
export interface QuickLink {
  kind: FeeKind;
  icon: string;
  /** The club has to sell this type of product. Match fees don't always need one. */
  productType: ProductType;
  /** The reason that is shown if the club has no such product, or if only administrators can see its payments. */
  refusal: Refusal;
  /** Whether only administrators can use this shortcut, and not the managers of teams. */
  onlyAdministrators?: boolean;
}

export const quickLinks: QuickLink[] = [
  {
    kind: 'matchFee',
    icon: 'football-outline',
    productType: ProductType.MatchFee,
    refusal: 'match-fee-admin',
  },
  {
    kind: 'social',
    icon: 'ticket-outline',
    productType: ProductType.Ticket,
    refusal: 'tickets-admin',
  },
  {
    kind: 'training',
    icon: 'stopwatch-outline',
    productType: ProductType.Ticket,
    refusal: 'tickets-admin',
  },
  {
    kind: 'fine',
    icon: 'warning-outline',
    productType: ProductType.Fine,
    refusal: 'fines-admin',
  },
  {
    kind: 'memberships',
    icon: 'id-card-outline',
    productType: ProductType.Membership,
    refusal: 'membership-admin',
    onlyAdministrators: true,
  },
  {
    kind: 'passes',
    icon: 'albums-outline',
    productType: ProductType.Pass,
    refusal: 'pass-admin',
    onlyAdministrators: true,
  },
  {
    kind: 'fixed',
    icon: 'shirt-outline',
    productType: ProductType.Merchandise,
    refusal: 'merchandise-admin',
  },
  {
    kind: 'donation',
    icon: 'heart-outline',
    productType: ProductType.Donation,
    refusal: 'donations-admin',
  },
];

/** The rights that decide which shortcuts somebody can use. */
export interface QuickLinkRights {
  isManager: boolean;
  isAdministrator: boolean;
}

/** Returns the reason why somebody can't use a shortcut, or undefined if they can. */
export function refusalReason(
  quickLink: QuickLink,
  purpose: 'review' | 'charge',
  soldProductTypes: ReadonlySet<number>,
  { isManager, isAdministrator }: QuickLinkRights,
): Refusal | undefined {
  const hasRequiredRole = quickLink.onlyAdministrators ? isAdministrator : isManager;
  if (!hasRequiredRole) return 'product-user';

  const isSold = soldProductTypes.has(quickLink.productType);
  const canReview = purpose !== 'review' || isAdministrator;
  return isSold && canReview ? undefined : quickLink.refusal;
}

/** Why the user chooses an event: to charge its members, or to write a match report. */
export type EventPurpose = 'fine' | 'ticket' | 'matchFee' | 'matchReport';

/** Tickets can be sold for events that begin within this time. */
const TICKET_PERIOD_MS = 14 * DAY_MS;
/** Members can be charged for an event, and reports written, until this time after it. */
export const MAX_EVENT_AGE_MS = 28 * DAY_MS;

/** Whether the user can choose this event for the purpose. */
export function isEventFor(
  event: Pick<EventFixture, 'startDate' | 'matchTime' | 'eventType'>,
  purpose: EventPurpose,
  now = Date.now(),
): boolean {
  const { startDate } = event;
  const isMatch = event.eventType === 'Fixture';
  if (purpose === 'ticket') {
    const isSoon = isUpcoming(event, now) && startDate < now + TICKET_PERIOD_MS;
    return isSoon && !isMatch;
  }

  const wasRecently = startDate < now && startDate > now - MAX_EVENT_AGE_MS;
  const canBeAnyEvent = purpose === 'fine';
  return wasRecently && (isMatch || canBeAnyEvent);
}
