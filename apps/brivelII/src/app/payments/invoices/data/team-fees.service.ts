import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { chargedAmount, isCredit, isOpenInvoice, isOwed, isPaid } from '@common/invoices';
import { firstDefinedValue } from '@common/loadable';
import { isDeletedMember, isLive, isWaiting } from '@common/members';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import type { ClubRole, Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ProductTypeRecord } from '@common/wire/payments/products';
import { firstValueFrom } from 'rxjs';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { DeferredService } from '../../accounts/data/deferred.service';
import { ClubInvoicesService } from './club-invoices.service';
import type { MemberWithInvoices } from './holders';
import { createFormerMember, invoicedMemberIds, invoicesByDebtor, invoicesByMember } from './membership-rows';
import { type FeeFilter, TeamPaymentsService, WHOLE_CLUB } from './team-payments.service';

/** The payments of one member. */
export interface MemberFees {
  contact: Contact;
  /** The invoices that aren't paid yet. */
  invoices: Invoice[];
  paidInvoices: Invoice[];
  /** The amount due, without invoices that are paid monthly. */
  amountDue: number;
  autoPay: number;
  /** The member's credit. Only monthly payments use it automatically. */
  credit: number;
  amountPaid: number;
}

const productTypeOfFilter: Record<Exclude<FeeFilter, 'all'>, number> = {
  matchFee: ProductType.MatchFee,
  ticket: ProductType.Ticket,
  membership: ProductType.Membership,
};
export const productTypeOf = ({ invoiceProducts: [line] }: Invoice) => line?.stripeProductTypeId;

/** Loads the payments of a team's members, or of the whole club. */
@Injectable({ providedIn: 'root' })
export class TeamFeesService {
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly cls = inject(ContactLabelService);
  private readonly deferred = inject(DeferredService);
  private readonly invoices = inject(ClubInvoicesService);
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

  async getMembers(
    contactLabelId: number,
    isMeant: (role: ClubRole) => boolean = () => true,
  ): Promise<Contact[]> {
    // On a new device, the address book contains only the user at first.
    await Promise.all([this.addressBook.whole(), firstValueFrom(this.rights.loadedRights)]);
    const all = await firstDefinedValue(this.addressBook.viewAddressBook);
    const live = all.filter((member) => !isDeletedMember(member) && !isWaiting(member));
    if (this.isWholeClub(contactLabelId)) return live;

    const labels = this.teamLabelIds(contactLabelId);
    return live.filter(({ addressLabels }) =>
      addressLabels.some(
        (place) => isLive(place) && labels.has(place.contactLabelId) && isMeant(place.clubRole),
      ),
    );
  }

  /** The ids of a team and everything below it, or of all the user's teams. */
  private teamLabelIds(contactLabelId: number): ReadonlySet<number> {
    const own = this.teamPayments.teamsIManage().map((team) => team.contactLabelId);
    const asked = contactLabelId === WHOLE_CLUB ? own : [contactLabelId];
    return new Set(
      asked.flatMap((id) => [id, ...this.cls.findSubLabels(id).map((label) => label.contactLabelId)]),
    );
  }

  /** Returns a function that says whether somebody is in the team only as a guardian. */
  private createGuardianCheck(contactLabelId: number): (member: Contact) => boolean {
    const labels = this.teamLabelIds(contactLabelId);
    return ({ addressLabels }) =>
      !addressLabels.some(
        (place) => isLive(place) && labels.has(place.contactLabelId) && place.clubRole.name !== 'Guardian',
      );
  }

  /** Returns the fees of one type, or all. Returns false if a request fails. */
  async getMemberFees(
    contactLabelId: number,
    kind?: ProductTypeRecord['key'],
    type?: number,
    force = false,
  ): Promise<MemberFees[] | false> {
    const members = await this.getMembers(contactLabelId);
    const club = this.clubs.getCurrentClub();
    const ids = members.map(({ userAccountId }) => userAccountId);
    if (!ids.length) return [];

    const [due, history] = await Promise.all([
      this.invoices.getPaymentsDue(ids, force),
      kind ? this.invoices.getPaymentsHistory(ids, [kind]) : { stripeInvoices: [] },
      this.autoPay.checkClubAutoPay(club),
    ]);
    if (!due || !history) return false;

    const isGuardian = this.isWholeClub(contactLabelId)
      ? () => false
      : this.createGuardianCheck(contactLabelId);
    const guardians = new Set(members.filter(isGuardian).map(({ userAccountId }) => userAccountId));
    // Leaves out what a guardian owes to other teams, because this team's coach shouldn't see that.
    const fits = (invoice: Invoice) =>
      (!type || productTypeOf(invoice) === type) &&
      [...invoicedMemberIds(invoice)].some((id) => !guardians.has(id));
    // Instalments are only included when they are due.
    const listed = new Set(ids);
    // A family's invoice is only listed for one person.
    const byPerson = (invoices: Invoice[]) => invoicesByDebtor(invoices, (id) => listed.has(id));
    const isDue = (invoice: Invoice) =>
      invoice.paymentDueTimestamp <= Date.now() && !this.deferred.isPutOff(invoice, club);
    const isWhole = this.isWholeClub(contactLabelId);
    const others = isWhole
      ? await this.getInvoicesOfFormerMembers([...due, ...history.stripeInvoices], type)
      : [];
    if (!others) return false;

    const open = byPerson([
      ...due.filter((invoice) => fits(invoice) && (!!kind || isDue(invoice))),
      ...others.filter((invoice) => !isPaid(invoice)),
    ]);
    const paid = byPerson([...history.stripeInvoices.filter(fits), ...others].filter(isPaid));
    // Members who have just left may still be in the list.
    const people = new Map(members.map((member) => [member.userAccountId, member]));
    const gone = isWhole ? [...open.keys(), ...paid.keys()].filter((id) => !people.has(id)) : [];
    for (const [at, id] of [...new Set(gone)].entries()) {
      const name = {
        firstName: this.language.text('paymentCentre.deletedName'),
        lastName: this.language.text('paymentCentre.deletedMemberNo', { number: at + 1 }),
      };
      people.set(id, this.addressBook.getContactSync(id) ?? createFormerMember(id, name));
    }
    return [...people.values()].map((contact) => {
      const invoices = open.get(contact.userAccountId) ?? [];
      const paidInvoices = paid.get(contact.userAccountId) ?? [];
      return {
        contact,
        invoices,
        paidInvoices,
        ...this.sumOpenAmounts(invoices, 'all'),
        amountPaid: sumChargedAmounts(paidInvoices),
      };
    });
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
    const isMeant = (role: ClubRole) => (kind === 'pass' ? role.isPlayer : role.name !== 'Guardian');
    const members = await this.getMembers(contactLabelId, isMeant);
    const ids = members.map(({ userAccountId }) => userAccountId);
    if (!ids.length) return [];

    const [due, history] = await Promise.all([
      this.invoices.getPaymentsDue(ids, force),
      this.invoices.getPaymentsHistory(ids, [kind]),
    ]);
    if (!due || !history) return false;

    const type = kind === 'pass' ? ProductType.Pass : ProductType.Membership;
    const byMember = invoicesByMember(
      [...due, ...history.stripeInvoices]
        .filter((invoice) => productTypeOf(invoice) === type && invoice.clubSeasonId === clubSeasonId)
        .sort((one, other) => one.paymentDueTimestamp - other.paymentDueTimestamp),
    );
    return members.map((contact) => ({ contact, invoices: byMember.get(contact.userAccountId) ?? [] }));
  }

  /** Returns the invoices of former members, who may still owe money or be waiting for an order. */
  private async getInvoicesOfFormerMembers(
    known: readonly Invoice[],
    type: number | undefined,
  ): Promise<Invoice[] | false> {
    const report = await this.invoices.getInvoiceReport({
      clubSeasonId: -1,
      invoiceSearchField: 'CREATED',
      ...(type ? { stripeProductTypeIds: [type] } : { onlyOpen: true }),
    });
    if (!report) return false;
    const ids = new Set(known.map(({ stripeInvoiceId }) => stripeInvoiceId));
    return report.filter(
      (invoice) =>
        !ids.has(invoice.stripeInvoiceId) &&
        invoice.refundedTimestamp === -1 &&
        (!!type || invoice.paymentDueTimestamp <= Date.now()),
    );
  }

  sumOpenAmounts(
    invoices: readonly Invoice[],
    filter: FeeFilter,
  ): Pick<MemberFees, 'amountDue' | 'autoPay' | 'credit'> {
    const club = this.clubs.getCurrentClub();
    const counted = invoices.filter(
      (invoice) =>
        isOpenInvoice(invoice) &&
        (filter === 'all' || productTypeOf(invoice) === productTypeOfFilter[filter]),
    );
    const owed = counted.filter(isOwed);
    const taken = owed.filter((invoice) => this.autoPay.isInvoiceAutoPayAble(club, invoice));
    const byHand = owed.filter((invoice) => !taken.includes(invoice));
    const credit = sumChargedAmounts(counted.filter(isCredit));
    return {
      amountDue: sumChargedAmounts(byHand),
      credit,
      // If the credit is higher than the payments, nothing is collected.
      autoPay: Math.max(0, sumAmounts([sumChargedAmounts(taken), -credit])),
    };
  }
}

const sumChargedAmounts = (invoices: readonly Invoice[]) => sumAmounts(invoices.map(chargedAmount));
