import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ageOf, dependantIdsOf, isDeclined, isLive } from '@common/members';
import { ProductType } from '@common/product-type';
import type { Contact } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import { ClubProductsService } from '../../products/data/club-products.service';
import { isForChild, liveLabelIds } from '../../products/data/offered-products';
import { ClubInvoicesService } from './club-invoices.service';
import { isOfferedToMember } from './membership-options';
import { MembershipStatusService } from './membership-status.service';

/** Somebody who doesn't have a membership for this season yet. */
export interface PersonNeedingMembership {
  id: number;
  contact: Contact;
  /** Whether the due date of their teams has passed. */
  overdue: boolean;
  /** The memberships that their teams require. Without them, any membership will do. */
  productsRequired?: Product[];
}

export interface MembershipsNeeded {
  people: PersonNeedingMembership[];
  /** Whether anybody in the family has a membership. */
  hasMembership: boolean;
}

/** Finds out who in a family still needs a membership for this season. */
@Injectable({ providedIn: 'root' })
export class MembershipsNeededService {
  private readonly cps = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly labels = inject(ContactLabelService);
  private readonly memberships = inject(MembershipStatusService);

  /** Returns false if a request fails. */
  async getMembershipsNeeded(family: Contact[]): Promise<MembershipsNeeded | false> {
    const none = { people: [], hasMembership: false };
    const season = await this.cps.getLatestClubSeason();
    if (!season) return season === null && none;

    const { clubSeasonId } = season;
    const ids = family.map(({ userAccountId }) => userAccountId);
    const [checked, products, required, due] = await Promise.all([
      this.memberships.checkTeamListMemberships(family),
      this.cps.getProducts(clubSeasonId),
      this.cps.getSeasonRequiredProducts(clubSeasonId),
      this.invoices.getPaymentsDue(ids),
    ]);
    // If any data is missing, somebody might be asked to pay twice.
    const isChecked = checked.every(({ checkedMembership }) => checkedMembership);
    if (!products || !required || !due || !isChecked) return false;

    // Unpaid memberships are already among the payments due.
    const asked = new Set(
      due
        .filter(
          (invoice) =>
            invoice.clubSeasonId === clubSeasonId &&
            invoice.invoiceProducts[0]?.stripeProductTypeId === ProductType.Membership,
        )
        .flatMap(({ userAccountId, stripeInvoiceItems }) => [
          ...stripeInvoiceItems.map((item) => item.userAccountId),
          ...(stripeInvoiceItems.length ? [] : [userAccountId]),
        ]),
    );
    const memberships = products.filter(
      ({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Membership,
    );
    const clubLabels = this.labels.getSeasonContactLabelsById(0);
    const people = checked.flatMap((contact): PersonNeedingMembership[] => {
      const { userAccountId: id, dob, checkedMembership, address } = contact;
      const addressLabels = contact.addressLabels?.filter((place) => !isForChild(place));
      // The club can't sell a membership to somebody whom it has declined.
      if (checkedMembership?.hasMembership || asked.has(id) || isDeclined(contact)) return [];

      const labels = liveLabelIds(addressLabels, clubLabels);
      const offered = memberships.filter((product) => isOfferedToMember(product, labels, ageOf(dob)));
      const rows = required.stripeProductLabels.filter(({ contactLabelId }) => labels.has(contactLabelId));
      const places = addressLabels?.filter(isLive) ?? [];
      const isPlayer = places.some(({ clubRole }) => clubRole.isPlayer);
      const isParent =
        contact.addressLabels?.some(isLive) || dependantIdsOf(contact, contact.addressBookId).length > 0;
      // Parents who are in the club only for their child need no membership, and coaches don't need one for players.
      const isForEverybody = offered.some(({ contactLabelIds }) => !contactLabelIds.length);
      const needsClubMembership = isForEverybody && (places.length > 0 || !isParent);
      if (!offered.length || !(rows.length || isPlayer || needsClubMembership)) return [];

      const wanted = new Set(rows.map(({ stripeProductId }) => stripeProductId));
      const productsRequired = offered.filter(({ stripeProductId }) => wanted.has(stripeProductId));
      // The date doesn't apply to members who joined after it.
      const overdue = rows.some(
        ({ requiredDueDate: day }) => day > address.createdTimestamp && day < Date.now(),
      );
      return [{ id, contact, overdue, ...(productsRequired.length && { productsRequired }) }];
    });
    return { people, hasMembership: checked.some((contact) => contact.checkedMembership?.hasMembership) };
  }
}
