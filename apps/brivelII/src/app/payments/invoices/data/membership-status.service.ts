import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstDefinedValue } from '@common/loadable';
import {
  currentManagerLabelIds,
  dependantIdsOf,
  labelsById,
  managesAnyLabel,
  treasurerLabelIds,
} from '@common/members';
import { ProductType } from '@common/product-type';
import type { Contact, ContactLabel, MembershipCheck } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import { ClubProductsService } from '../../products/data/club-products.service';
import { isForChild, isForSale, liveLabelIds } from '../../products/data/offered-products';
import { ClubInvoicesService, filterForMembers } from './club-invoices.service';
import { checkMembership } from './membership-status';
import { SettlementService } from './settlement.service';

/** Finds out whether members have paid for their membership this season. */
@Injectable({ providedIn: 'root' })
export class MembershipStatusService {
  private readonly cps = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly clubs = inject(ClubService);
  private readonly settlement = inject(SettlementService);
  private readonly labels = inject(ContactLabelService);
  private readonly rights = inject(RightsService);
  private readonly account = inject(UserAccountService);

  /** Checks one member. If the club has no season, or the request fails, no membership is required. */
  async checkMembershipStatusNow(contact: Contact, labels: ContactLabel[]): Promise<MembershipCheck> {
    const own = liveLabelIds(contact.addressLabels.filter((place) => !isForChild(place)));
    const sections = labels
      .filter(({ contactLabelId }) => own.has(contactLabelId))
      .flatMap((label) => this.getParentSection(label, labels)?.contactLabelId ?? []);
    const [checked] = await this.addMembershipChecks([contact], new Set([...own, ...sections]));
    if (checked?.checkedMembership) return checked.checkedMembership;

    const isUnknown = (await this.cps.getLatestClubSeason()) !== null;
    return { hasMembership: false, notRequired: true, ...(isUnknown && { isUnknown }) };
  }

  /**
   * Adds `checkedMembership` to the members. The result depends on what the given teams require, or by default on each
   * member's own teams.
   */
  checkTeamListMemberships(
    contacts: Contact[],
    { contactLabelIds = [] }: { contactLabelIds?: number[] } = {},
  ): Promise<Contact[]> {
    return this.addMembershipChecks(contacts, contactLabelIds.length ? new Set(contactLabelIds) : undefined);
  }

  getParentSection(label: ContactLabel, labels: ContactLabel[]): ContactLabel | undefined {
    return labels.find(({ contactLabelId }) => contactLabelId === label.parentSectionContactLabelId);
  }

  /**
   * Returns a function that says whose payments the user can see: those of their family, and of the teams that they
   * manage. For anybody else, such as a guest at a match, the membership would wrongly look unpaid.
   */
  private async createPaymentVisibilityCheck(): Promise<(contact: Contact) => boolean> {
    const { canManagePayments, noPayments } = this.rights.rights();
    if (canManagePayments) return () => true;

    const labels = labelsById(await firstDefinedValue(this.labels.allContactLabels));
    const user = this.account.getCurrentUser();
    const { userAccountId, addressLabels } = user;
    const family = new Set([
      userAccountId,
      ...dependantIdsOf(user, this.clubs.getCurrentClub().addressBookId),
    ]);
    const kept = noPayments ? [] : treasurerLabelIds(addressLabels, labels);
    const teams = new Set([...currentManagerLabelIds(addressLabels ?? [], labels), ...kept]);
    return (contact) => {
      const places = contact.addressLabels?.filter((place) => !isForChild(place));
      return family.has(contact.userAccountId) || managesAnyLabel(teams, liveLabelIds(places), labels);
    };
  }

  private async addMembershipChecks(
    contacts: Contact[],
    teams: ReadonlySet<number> | undefined,
  ): Promise<Contact[]> {
    const clubSeason = await this.cps.getLatestClubSeason();
    if (!clubSeason) return contacts;

    const { clubSeasonId } = clubSeason;
    const club = this.clubs.getCurrentClub();
    const [all, invoices, required, isTold] = await Promise.all([
      this.cps.getProducts(clubSeasonId, false, true),
      this.invoices.getMembershipInvoiceReport({
        clubSeasonId,
        invoiceSearchField: 'created',
        ...filterForMembers(contacts),
      }),
      this.cps.getSeasonRequiredProducts(clubSeasonId),
      this.createPaymentVisibilityCheck(),
      this.settlement.loadAutoPayData(club, contacts),
    ]);
    if (!all || !invoices || !required) return contacts;

    const products = all.filter(
      (product) => product.stripeProductTypeId === ProductType.Membership && isForSale(product),
    );
    const byMember = new Map<number, Invoice[]>();
    for (const invoice of invoices) {
      const members = invoice.stripeInvoiceItems.map(({ userAccountId }) => userAccountId);
      for (const id of new Set(members.length ? members : [invoice.userAccountId])) {
        byMember.set(id, [...(byMember.get(id) ?? []), invoice]);
      }
    }
    const isSettled = (invoice: Invoice) =>
      this.settlement.isSettledOnline(invoice, club) || this.settlement.isAutoPayable(invoice, club);
    return contacts.map((contact) => {
      const own = teams ?? liveLabelIds(contact.addressLabels);
      const childrens = liveLabelIds(contact.addressLabels?.filter(isForChild));
      const isRequired = required.stripeProductLabels.some(
        ({ contactLabelId: id }) => own.has(id) && !childrens.has(id),
      );
      const held = byMember.get(contact.userAccountId) ?? [];
      const checkedMembership =
        held.length || isTold(contact)
          ? checkMembership(held, isRequired, isSettled, { clubSeason, products })
          : { hasMembership: false, notRequired: true, isUnknown: true };
      return { ...contact, checkedMembership };
    });
  }
}
