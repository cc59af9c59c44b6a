import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { chargedAmount, isCredit, isOpenInvoice, isOwed, isPaid, isPastDue } from '@common/invoices';
import { firstDefinedValue } from '@common/loadable';
import { isDeletedMember, isLive, isWaiting } from '@common/members';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import type { AddressLabel, ClubRole, Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ProductTypeRecord } from '@common/wire/payments/products';
import { firstValueFrom } from 'rxjs';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { DeferredService } from '../../accounts/data/deferred.service';
import { ClubInvoicesService } from './club-invoices.service';
import { createFormerMember, invoicedMemberIds, invoicesByDebtor, invoicesByMember } from './membership-rows';
import { PayerInvoicesService } from './payer-invoices.service';
import type { MemberWithInvoices } from './payment-groups';
import { type FeeFilter, TeamPaymentsService, WHOLE_CLUB } from './team-payments.service';

/** The payments of one member. */
export interface MemberFees {
  contact: Contact;
  /** The invoices that aren't paid yet. */
  invoices: Invoice[];
  paidInvoices: Invoice[];
  /** The amount due, without invoices that are paid monthly. */
  amountDue: number;
  /** The amount that the next monthly payment will take. */
  autoPay: number;
  /** The member's credit. Only monthly payments use it automatically. */
  credit: number;
  amountPaid: number;
  /** The earliest day that the member has missed, as a timestamp. */
  overdueSince?: number;
}

/** The invoices to load: those of a team or the whole club, and optionally only those for one type of product. */
interface InvoicesFilter {
  contactLabelId: number;
  productTypeKey?: ProductTypeRecord['key'];
  productType?: number;
}

const productTypeOfFilter: Record<Exclude<FeeFilter, 'all'>, number> = {
  matchFee: ProductType.MatchFee,
  ticket: ProductType.Ticket,
  membership: ProductType.Membership,
};
export const productTypeOf = ({ invoiceProducts: [product] }: Invoice) => product?.stripeProductTypeId;

/** Loads the payments of a team's members, or of the whole club. */
@Service()
export class TeamFeesService {
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly labels = inject(ContactLabelService);
  private readonly deferred = inject(DeferredService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly rights = inject(RightsService);
  private readonly teamPayments = inject(TeamPaymentsService);

  /**
   * Whether the list is for the whole club. For managers without access to all payments, it contains only their own
   * teams.
   */
  isWholeClub(contactLabelId: number): boolean {
    return contactLabelId === WHOLE_CLUB && this.teamPayments.isTreasurer();
  }

  /** Returns the members of a team or of the whole club. `isIncluded` can leave out certain roles in a team. */
  async getMembers(
    contactLabelId: number,
    isIncluded: (role: ClubRole) => boolean = () => true,
  ): Promise<Contact[]> {
    // On a new device, the address book contains only the user at first.
    await Promise.all([this.addressBook.waitForAllMembers(), firstValueFrom(this.rights.loadedRights)]);
    const contacts = await firstDefinedValue(this.addressBook.viewAddressBook);
    const members = contacts.filter((contact) => !isDeletedMember(contact) && !isWaiting(contact));
    if (this.isWholeClub(contactLabelId)) return members;

    const labelIds = this.teamLabelIds(contactLabelId);
    const isInTeam = ({ contactLabelId: teamId, clubRole }: AddressLabel) =>
      labelIds.has(teamId) && isIncluded(clubRole);
    return members.filter(({ addressLabels }) => addressLabels.filter(isLive).some(isInTeam));
  }

  /** The ids of a team and everything below it, or of all the user's teams. */
  private teamLabelIds(contactLabelId: number): ReadonlySet<number> {
    const userTeamIds = this.teamPayments.teamsIManage().map((team) => team.contactLabelId);
    const teamIds = contactLabelId === WHOLE_CLUB ? userTeamIds : [contactLabelId];
    const labelIds = teamIds.flatMap((teamId) => {
      const labelsBelow = this.labels.findSubLabels(teamId);
      return [teamId, ...labelsBelow.map((label) => label.contactLabelId)];
    });
    return new Set(labelIds);
  }

  /** Returns a function that says whether somebody is in the team only as a guardian. */
  private createGuardianCheck(contactLabelId: number): (member: Contact) => boolean {
    const labelIds = this.teamLabelIds(contactLabelId);
    const hasOtherRole = ({ contactLabelId: teamId, clubRole }: AddressLabel) =>
      labelIds.has(teamId) && clubRole.name !== 'Guardian';
    return ({ addressLabels }) => !addressLabels.filter(isLive).some(hasOtherRole);
  }

  /**
   * Returns what each member owes and has paid. Without `productTypeKey`, it returns only what is due now, and no past
   * payments. Returns false if a request fails.
   */
  async getMemberFees(
    contactLabelId: number,
    productTypeKey?: ProductTypeRecord['key'],
    productType?: number,
    force = false,
  ): Promise<MemberFees[] | false> {
    const members = await this.getMembers(contactLabelId);
    if (!members.length) return [];

    const filter = { contactLabelId, productTypeKey, productType };
    const invoices = await this.loadInvoices(members, filter, force);
    if (!invoices) return false;

    // An invoice for several people is only listed for one of them, so that nobody is charged twice.
    const memberIds = new Set(members.map(({ userAccountId }) => userAccountId));
    const isMember = (userAccountId: number) => memberIds.has(userAccountId);
    const unpaidById = invoicesByDebtor(invoices.unpaid, isMember);
    const paidById = invoicesByDebtor(invoices.paid, isMember);
    const payerIds = [...unpaidById.keys(), ...paidById.keys()];
    const contacts = this.isWholeClub(contactLabelId) ? this.addFormerMembers(members, payerIds) : members;
    return contacts.map((contact) => {
      const unpaidInvoices = unpaidById.get(contact.userAccountId) ?? [];
      const paidInvoices = paidById.get(contact.userAccountId) ?? [];
      return {
        contact,
        invoices: unpaidInvoices,
        paidInvoices,
        ...this.sumOpenAmounts(unpaidInvoices, 'all'),
        amountPaid: sumChargedAmounts(paidInvoices),
      };
    });
  }

  /** Loads the invoices that the list can contain. Returns false if a request fails. */
  private async loadInvoices(
    members: Contact[],
    { contactLabelId, productTypeKey, productType }: InvoicesFilter,
    force: boolean,
  ): Promise<{ unpaid: Invoice[]; paid: Invoice[] } | false> {
    const club = this.clubs.getCurrentClub();
    const memberIds = members.map(({ userAccountId }) => userAccountId);
    const [paymentsDue, history] = await Promise.all([
      this.payerInvoices.getPaymentsDue(memberIds, force),
      productTypeKey
        ? this.payerInvoices.getPaymentsHistory(memberIds, [productTypeKey])
        : { stripeInvoices: [] },
      this.autoPay.checkClubAutoPay(club),
    ]);
    if (!paymentsDue || !history) return false;

    const isVisible = this.createVisibilityCheck(contactLabelId, members);
    const isListed = (invoice: Invoice) => {
      const hasProductType = !productType || productTypeOf(invoice) === productType;
      return hasProductType && isVisible(invoice);
    };
    const isDueNow = (invoice: Invoice) =>
      invoice.paymentDueTimestamp <= Date.now() && !this.deferred.isDeferredByMember(invoice, club);
    const memberInvoices = [...paymentsDue, ...history.stripeInvoices];
    const otherInvoices = this.isWholeClub(contactLabelId)
      ? await this.getInvoicesOfFormerMembers(memberInvoices, productType)
      : [];
    if (!otherInvoices) return false;

    // Without a type of product, instalments are only included when they are due.
    const unpaidInvoices = paymentsDue.filter(
      (invoice) => isListed(invoice) && (!!productTypeKey || isDueNow(invoice)),
    );
    const pastInvoices = history.stripeInvoices.filter(isListed);
    return {
      unpaid: [...unpaidInvoices, ...otherInvoices.filter((invoice) => !isPaid(invoice))],
      paid: [...pastInvoices, ...otherInvoices].filter((invoice) => isPaid(invoice)),
    };
  }

  /**
   * Returns a function that says whether the list can contain an invoice. It leaves out what a guardian owes to other
   * teams, because this team's coach shouldn't see that.
   */
  private createVisibilityCheck(contactLabelId: number, members: Contact[]): (invoice: Invoice) => boolean {
    if (this.isWholeClub(contactLabelId)) return () => true;

    const guardians = members.filter(this.createGuardianCheck(contactLabelId));
    const guardianIds = new Set(guardians.map(({ userAccountId }) => userAccountId));
    return (invoice) => [...invoicedMemberIds(invoice)].some((id) => !guardianIds.has(id));
  }

  /** Adds the payers who are no longer members. The club may not know their names any more, so they are numbered. */
  private addFormerMembers(members: Contact[], payerIds: number[]): Contact[] {
    const memberIds = new Set(members.map(({ userAccountId }) => userAccountId));
    const formerIds = new Set(payerIds.filter((id) => !memberIds.has(id)));
    const formerMembers = [...formerIds].map((id, index) => {
      const name = {
        firstName: this.language.text('paymentCentre.deletedName'),
        lastName: this.language.text('paymentCentre.notInClub', { name: index + 1 }),
      };
      // Members who have just left may still be in the address book.
      return this.addressBook.getContactSync(id) ?? createFormerMember(id, name);
    });
    return [...members, ...formerMembers];
  }

  /**
   * Returns the members with their invoices for a season's memberships or passes. Passes are for players, and
   * memberships for everybody except guardians. Returns false if a request fails.
   */
  async getMembersWithInvoices(
    contactLabelId: number,
    kind: 'membership' | 'pass',
    clubSeasonId: number,
    force = false,
  ): Promise<MemberWithInvoices[] | false> {
    const isPass = kind === 'pass';
    const isIncluded = (role: ClubRole) => (isPass ? role.isPlayer : role.name !== 'Guardian');
    const members = await this.getMembers(contactLabelId, isIncluded);
    const memberIds = members.map(({ userAccountId }) => userAccountId);
    if (!memberIds.length) return [];

    const [paymentsDue, history] = await Promise.all([
      this.payerInvoices.getPaymentsDue(memberIds, force),
      this.payerInvoices.getPaymentsHistory(memberIds, [kind]),
    ]);
    if (!paymentsDue || !history) return false;

    const productType = isPass ? ProductType.Pass : ProductType.Membership;
    const invoices = [...paymentsDue, ...history.stripeInvoices]
      .filter((invoice) => productTypeOf(invoice) === productType && invoice.clubSeasonId === clubSeasonId)
      .sort((a, b) => a.paymentDueTimestamp - b.paymentDueTimestamp);
    const invoicesById = invoicesByMember(invoices);
    return members.map((contact) => ({
      contact,
      invoices: invoicesById.get(contact.userAccountId) ?? [],
    }));
  }

  /**
   * Returns the invoices of former members, who may still owe money or be waiting for an order. `memberInvoices` are left
   * out.
   */
  private async getInvoicesOfFormerMembers(
    memberInvoices: readonly Invoice[],
    productType: number | undefined,
  ): Promise<Invoice[] | false> {
    const allInvoices = await this.invoices.getInvoiceReport({
      clubSeasonId: -1,
      invoiceSearchField: 'CREATED',
      ...(productType ? { stripeProductTypeIds: [productType] } : { onlyOpen: true }),
    });
    if (!allInvoices) return false;

    const memberInvoiceIds = new Set(memberInvoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
    return allInvoices.filter((invoice) => {
      const isForMember = memberInvoiceIds.has(invoice.stripeInvoiceId);
      const isRefunded = invoice.refundedTimestamp !== -1;
      const isDue = invoice.paymentDueTimestamp <= Date.now();
      return !isForMember && !isRefunded && (!!productType || isDue);
    });
  }

  /**
   * Adds up the unpaid invoices of a member: what they have to pay, what is paid monthly, and their credit. If something
   * is overdue, it also returns since when.
   */
  sumOpenAmounts(
    invoices: readonly Invoice[],
    filter: FeeFilter,
  ): Pick<MemberFees, 'amountDue' | 'autoPay' | 'credit' | 'overdueSince'> {
    const club = this.clubs.getCurrentClub();
    const openInvoices = invoices.filter((invoice) => {
      const matchesFilter = filter === 'all' || productTypeOf(invoice) === productTypeOfFilter[filter];
      return matchesFilter && isOpenInvoice(invoice);
    });
    const owedInvoices = openInvoices.filter((invoice) => isOwed(invoice));
    const monthlyInvoices = owedInvoices.filter((invoice) =>
      this.autoPay.isInvoiceAutoPayAble(club, invoice),
    );
    const otherInvoices = owedInvoices.filter((invoice) => !monthlyInvoices.includes(invoice));
    const credit = sumChargedAmounts(openInvoices.filter((invoice) => isCredit(invoice)));
    const overdueInvoices = otherInvoices.filter((invoice) => isPastDue(invoice));
    const missedDays = overdueInvoices.map(({ paymentDueTimestamp }) => paymentDueTimestamp);
    return {
      amountDue: sumChargedAmounts(otherInvoices),
      credit,
      overdueSince: missedDays.length ? Math.min(...missedDays) : undefined,
      // If the credit is higher than the payments, nothing is collected.
      autoPay: Math.max(0, sumAmounts([sumChargedAmounts(monthlyInvoices), -credit])),
    };
  }
}

const sumChargedAmounts = (invoices: readonly Invoice[]) => sumAmounts(invoices.map(chargedAmount));
