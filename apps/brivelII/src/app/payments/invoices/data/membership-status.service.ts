import { inject, Service } from '@angular/core';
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
import type { ClubSeason, Product } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { ClubProductsService } from '../../products/data/club-products.service';
import { getTeamIds, isActiveProduct, isInTeamAsParent } from '../../products/data/offered-products';
import { filterForMembers, MembershipInvoicesService } from './membership-invoices.service';
import { checkMembership } from './membership-status';
import { SettlementService } from './settlement.service';

/** Finds out whether members have paid for their membership this season. */
@Service()
export class MembershipStatusService {
  private readonly products = inject(ClubProductsService);
  private readonly membershipInvoices = inject(MembershipInvoicesService);
  private readonly clubs = inject(ClubService);
  private readonly settlement = inject(SettlementService);
  private readonly labels = inject(ContactLabelService);
  private readonly rights = inject(RightsService);
  private readonly account = inject(UserAccountService);

  /** Checks one member. If the club has no season, or the request fails, no membership is required. */
  async checkMembershipStatusNow(contact: Contact, labels: ContactLabel[]): Promise<MembershipCheck> {
    const ownAssignments = contact.addressLabels.filter((assignment) => !isInTeamAsParent(assignment));
    const teamIds = getTeamIds(ownAssignments);
    const teams = labels.filter(({ contactLabelId }) => teamIds.has(contactLabelId));
    const sectionIds = teams.flatMap((team) => this.getParentSection(team, labels)?.contactLabelId ?? []);
    const [checkedContact] = await this.addMembershipChecks([contact], new Set([...teamIds, ...sectionIds]));
    if (checkedContact?.checkedMembership) return checkedContact.checkedMembership;

    const check: MembershipCheck = { hasMembership: false, notRequired: true };
    const hasNoSeason = (await this.products.getLatestClubSeason()) === null;
    if (!hasNoSeason) {
      check.isUnknown = true;
    }
    return check;
  }

  /**
   * Adds `checkedMembership` to the members. The result depends on what the given teams require, or by default on each
   * member's own teams.
   */
  checkTeamListMemberships(
    contacts: Contact[],
    { contactLabelIds = [] }: { contactLabelIds?: number[] } = {},
  ): Promise<Contact[]> {
    const teamIds = contactLabelIds.length ? new Set(contactLabelIds) : undefined;
    return this.addMembershipChecks(contacts, teamIds);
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
    const dependantIds = dependantIdsOf(user, this.clubs.getCurrentClub().addressBookId);
    const familyIds = new Set([userAccountId, ...dependantIds]);
    const treasurerIds = noPayments ? [] : treasurerLabelIds(addressLabels, labels);
    const managedIds = new Set([...currentManagerLabelIds(addressLabels ?? [], labels), ...treasurerIds]);
    return (contact) => {
      if (familyIds.has(contact.userAccountId)) return true;
      const ownAssignments = contact.addressLabels?.filter((assignment) => !isInTeamAsParent(assignment));
      return managesAnyLabel(managedIds, getTeamIds(ownAssignments), labels);
    };
  }

  /** Adds `checkedMembership` to the members. Returns them as they are if the data can't be loaded. */
  private async addMembershipChecks(
    contacts: Contact[],
    teamIds: ReadonlySet<number> | undefined,
  ): Promise<Contact[]> {
    const clubSeason = await this.products.getLatestClubSeason();
    if (!clubSeason) return contacts;

    const { clubSeasonId } = clubSeason;
    const club = this.clubs.getCurrentClub();
    const [seasonProducts, invoices, requiredProducts, canSeePaymentsOf] = await Promise.all([
      this.products.getCachedProducts(clubSeasonId),
      this.membershipInvoices.getMembershipInvoiceReport({
        clubSeasonId,
        invoiceSearchField: 'created',
        ...filterForMembers(contacts),
      }),
      this.products.getSeasonRequiredProducts(clubSeasonId),
      this.createPaymentVisibilityCheck(),
      this.settlement.loadAutoPayData(club, contacts),
    ]);
    if (!seasonProducts || !invoices || !requiredProducts) return contacts;

    const season: SeasonData = {
      club,
      clubSeason,
      products: seasonProducts.filter(
        (product) => product.stripeProductTypeId === ProductType.Membership && isActiveProduct(product),
      ),
      requiringTeamIds: requiredProducts.stripeProductLabels.map(({ contactLabelId }) => contactLabelId),
      invoicesById: invoicesByRecipient(invoices),
      canSeePaymentsOf,
    };
    return contacts.map((contact) => ({
      ...contact,
      checkedMembership: this.checkContact(contact, teamIds, season),
    }));
  }

  private checkContact(
    contact: Contact,
    teamIds: ReadonlySet<number> | undefined,
    season: SeasonData,
  ): MembershipCheck {
    const invoices = season.invoicesById.get(contact.userAccountId) ?? [];
    const canCheck = invoices.length > 0 || season.canSeePaymentsOf(contact);
    if (!canCheck) return { hasMembership: false, notRequired: true, isUnknown: true };

    const memberTeamIds = teamIds ?? getTeamIds(contact.addressLabels);
    const childTeamIds = getTeamIds(contact.addressLabels?.filter(isInTeamAsParent));
    const isRequired = season.requiringTeamIds.some((id) => memberTeamIds.has(id) && !childTeamIds.has(id));
    const isSettled = (invoice: Invoice) =>
      this.settlement.isSettledOnline(invoice, season.club) ||
      this.settlement.isAutoPayable(invoice, season.club);
    return checkMembership(invoices, isRequired, isSettled, season);
  }
}

/** The data of a season that all checks need. */
interface SeasonData {
  club: ClubRecord;
  clubSeason: ClubSeason;
  /** The memberships that the club sells. */
  products: Product[];
  /** The ids of the teams that require a membership. */
  requiringTeamIds: number[];
  invoicesById: ReadonlyMap<number, Invoice[]>;
  /** Whether the user can see the payments of this person. */
  canSeePaymentsOf: (contact: Contact) => boolean;
}

/** Groups invoices by the people that they are for. If an invoice names nobody, it is for the payer. */
function invoicesByRecipient(invoices: readonly Invoice[]): Map<number, Invoice[]> {
  const byRecipient = new Map<number, Invoice[]>();
  for (const invoice of invoices) {
    const namedIds = invoice.stripeInvoiceItems.map(({ userAccountId }) => userAccountId);
    const recipientIds = new Set(namedIds.length ? namedIds : [invoice.userAccountId]);
    for (const recipientId of recipientIds) {
      const previousInvoices = byRecipient.get(recipientId) ?? [];
      byRecipient.set(recipientId, [...previousInvoices, invoice]);
    }
  }
  return byRecipient;
}
