import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ageOf, dependantIdsOf, isDeclined, isLive } from '@common/members';
import { ProductType } from '@common/product-type';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Product, RequiredProduct } from '@common/wire/payments/products';
import { ClubProductsService } from '../../products/data/club-products.service';
import { getTeamIds, isInTeamAsParent } from '../../products/data/offered-products';
import { isOfferedToMember } from './membership-options';
import { MembershipStatusService } from './membership-status.service';
import { PayerInvoicesService } from './payer-invoices.service';

/** Somebody who doesn't have a membership for this season yet. */
export interface PersonNeedingMembership {
  id: number;
  contact: Contact;
  /** Whether the date by which this person needs a membership is over. */
  overdue: boolean;
  /** The memberships that this person's teams require. If this is missing, any membership will do. */
  productsRequired?: Product[];
}

export interface MembershipsNeeded {
  people: PersonNeedingMembership[];
  /** Whether anybody in the family has a membership. */
  hasMembership: boolean;
}

/** Finds out who in a family still needs a membership for this season. */
@Service()
export class MembershipsNeededService {
  private readonly products = inject(ClubProductsService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly labels = inject(ContactLabelService);
  private readonly membershipStatus = inject(MembershipStatusService);

  /** Returns the members of a family who need a membership, or false if a request fails. */
  async getMembershipsNeeded(family: Contact[]): Promise<MembershipsNeeded | false> {
    const season = await this.products.getLatestClubSeason();
    const hasNoSeason = season === null;
    if (hasNoSeason) return { people: [], hasMembership: false };
    if (!season) return false;

    const { clubSeasonId } = season;
    const familyIds = family.map(({ userAccountId }) => userAccountId);
    const [checkedFamily, products, requiredProducts, paymentsDue] = await Promise.all([
      this.membershipStatus.checkTeamListMemberships(family),
      this.products.getProducts(clubSeasonId),
      this.products.getSeasonRequiredProducts(clubSeasonId),
      this.payerInvoices.getPaymentsDue(familyIds),
    ]);
    // If any data is missing, somebody might be asked to pay twice.
    const isEverybodyChecked = checkedFamily.every(({ checkedMembership }) => checkedMembership);
    if (!products || !requiredProducts || !paymentsDue || !isEverybodyChecked) return false;

    const memberships = products.filter(
      ({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Membership,
    );
    const invoicedIds = membershipRecipientIds(paymentsDue, clubSeasonId);
    const people = checkedFamily.flatMap((contact): PersonNeedingMembership[] => {
      const hasMembership = !!contact.checkedMembership?.hasMembership;
      // Unpaid memberships are already among the payments due.
      const hasUnpaidMembership = invoicedIds.has(contact.userAccountId);
      // The club can't sell a membership to somebody whom it has declined.
      if (hasMembership || hasUnpaidMembership || isDeclined(contact)) return [];

      const person = this.checkNeed(contact, memberships, requiredProducts.stripeProductLabels);
      return person ? [person] : [];
    });
    const hasMembership = checkedFamily.some((contact) => contact.checkedMembership?.hasMembership);
    return { people, hasMembership };
  }

  /** Finds out whether somebody without a membership needs one. Returns undefined if they don't. */
  private checkNeed(
    contact: Contact,
    memberships: Product[],
    requiredProducts: RequiredProduct[],
  ): PersonNeedingMembership | undefined {
    // A parent who is in a team only because of their child doesn't have to buy what it requires.
    const ownAssignments = contact.addressLabels?.filter((assignment) => !isInTeamAsParent(assignment));
    const labelIds = getTeamIds(ownAssignments, this.labels.getSeasonContactLabelsById(0));
    const offeredMemberships = memberships.filter((product) =>
      isOfferedToMember(product, labelIds, ageOf(contact.dob)),
    );
    if (!offeredMemberships.length) return undefined;

    const requirements = requiredProducts.filter(({ contactLabelId }) => labelIds.has(contactLabelId));
    const liveAssignments = ownAssignments?.filter(isLive) ?? [];
    const isPlayer = liveAssignments.some(({ clubRole }) => clubRole.isPlayer);
    // Parents who are in the club only for their child need no membership, and coaches don't need one for players.
    const isParent =
      contact.addressLabels?.some(isLive) || dependantIdsOf(contact, contact.addressBookId).length > 0;
    const isMemberThemselves = liveAssignments.length > 0 || !isParent;
    const hasMembershipForEverybody = offeredMemberships.some((product) => !product.contactLabelIds.length);
    const needsMembership =
      requirements.length > 0 || isPlayer || (hasMembershipForEverybody && isMemberThemselves);
    if (!needsMembership) return undefined;

    const requiredIds = new Set(requirements.map(({ stripeProductId }) => stripeProductId));
    const productsRequired = offeredMemberships.filter((product) => requiredIds.has(product.stripeProductId));
    const joinedAt = contact.address.createdTimestamp;
    const isOverdue = requirements.some(({ requiredDueDate }) => {
      // The date doesn't apply to members who joined after it.
      const appliesToMember = requiredDueDate > joinedAt;
      return appliesToMember && requiredDueDate < Date.now();
    });
    return {
      id: contact.userAccountId,
      contact,
      overdue: isOverdue,
      ...(productsRequired.length && { productsRequired }),
    };
  }
}

/** The ids of the people who have an unpaid invoice for a membership in this season. */
function membershipRecipientIds(paymentsDue: Invoice[], clubSeasonId: number): Set<number> {
  const membershipInvoices = paymentsDue.filter((invoice) => {
    const productType = invoice.invoiceProducts[0]?.stripeProductTypeId;
    return invoice.clubSeasonId === clubSeasonId && productType === ProductType.Membership;
  });
  const recipientIds = membershipInvoices.flatMap(({ userAccountId, stripeInvoiceItems }) =>
    // An invoice that names nobody is for the payer.
    stripeInvoiceItems.length ? stripeInvoiceItems.map((item) => item.userAccountId) : [userAccountId],
  );
  return new Set(recipientIds);
}
