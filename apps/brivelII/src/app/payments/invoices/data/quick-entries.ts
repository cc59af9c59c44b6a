import { isUpcoming } from '@common/events';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import type { Refusal } from './refusals';

/** The types of fees, with the names that the pages for team payments use. */
export type FeeKind =
  'matchFee' | 'social' | 'training' | 'fine' | 'memberships' | 'passes' | 'fixed' | 'donation';

export interface QuickLink {
  kind: FeeKind;
  icon: string;
  /** The type of product that the club needs for this. Match fees don't always need one. */
  productType: ProductType;
  /** The reason that is shown if the club has no such product, or if only administrators can see its payments. */
  refusal: Refusal;
  /** Whether only administrators can use this entry, and not the managers of teams. */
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

export interface QuickLinkRights {
  isManager: boolean;
  isAdministrator: boolean;
}

/** Returns the reason why somebody can't use an entry, or undefined if they can. */
export function refusalReason(
  { productType, refusal, onlyAdministrators }: QuickLink,
  wish: 'review' | 'charge',
  productTypes: ReadonlySet<number>,
  { isManager, isAdministrator }: QuickLinkRights,
): Refusal | undefined {
  if (!(onlyAdministrators ? isAdministrator : isManager)) return 'product-user';
  if (!productTypes.has(productType)) return refusal;
  return wish === 'review' && !isAdministrator ? refusal : undefined;
}

export type EventPurpose = 'fine' | 'ticket' | 'matchFee' | 'matchReport';

/** Tickets are mostly sold before an event. Everything else is done after it. */
const TICKET_PERIOD_MS = 14 * DAY_MS;
export const MAX_EVENT_AGE_MS = 28 * DAY_MS;

export function isEventFor(
  event: Pick<EventFixture, 'startDate' | 'matchTime' | 'eventType'>,
  purpose: EventPurpose,
  now = Date.now(),
): boolean {
  const { startDate, eventType } = event;
  if (purpose === 'ticket')
    return eventType !== 'Fixture' && isUpcoming(event, now) && startDate < now + TICKET_PERIOD_MS;
  if (purpose !== 'fine' && eventType !== 'Fixture') return false;
  return startDate < now && startDate > now - MAX_EVENT_AGE_MS;
}
