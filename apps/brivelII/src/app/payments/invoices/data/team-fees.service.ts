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
import type { Holder } from './holders';
import { concerned, deletedMember, invoicesByDebtor, invoicesByMember } from './membership-rows';
import { type FeeFilter, TeamPaymentsService, WHOLE_CLUB } from './team-payments.service';

/** What a member owes and has paid. */
export interface MemberFees {
  contact: Contact;
  /** Still to be paid. */
  invoices: Invoice[];
  paidInvoices: Invoice[];
  /** Without what the monthly payment takes. */
  amountDue: number;
  autoPay: number;
  /** What the club owes them. Only the monthly payment uses it by itself. */
  credit: number;
  amountPaid: number;
}

const kinds: Record<Exclude<FeeFilter, 'all'>, number> = {
  matchFee: ProductType.MatchFee,
  ticket: ProductType.Ticket,
  membership: ProductType.Membership,
};
export const kindOf = ({ invoiceProducts: [line] }: Invoice) => line?.stripeProductTypeId;

/** What the members of a team, or of the whole club, owe and have paid. */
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

  /** Of who doesn't keep its books it is all of their own teams. */
  isWholeClub(contactLabelId: number): boolean {
    return contactLabelId === WHOLE_CLUB && this.teamPayments.isTreasurer();
  }

  async members(
    contactLabelId: number,
    isMeant: (role: ClubRole) => boolean = () => true,
  ): Promise<Contact[]> {
    // On a new device the book begins with oneself.
    await Promise.all([this.addressBook.whole(), firstValueFrom(this.rights.loadedRights)]);
    const all = await firstDefinedValue(this.addressBook.viewAddressBook);
    const live = all.filter((member) => !isDeletedMember(member) && !isWaiting(member));
    if (this.isWholeClub(contactLabelId)) return live;

    const labels = this.labelsOf(contactLabelId);
    return live.filter(({ addressLabels }) =>
      addressLabels.some(
        (place) => isLive(place) && labels.has(place.contactLabelId) && isMeant(place.clubRole),
      ),
    );
  }

  /** A team with what lies below it, or all of one's own. */
  private labelsOf(contactLabelId: number): ReadonlySet<number> {
    const own = this.teamPayments.teamsIManage().map((team) => team.contactLabelId);
    const asked = contactLabelId === WHOLE_CLUB ? own : [contactLabelId];
    return new Set(
      asked.flatMap((id) => [id, ...this.cls.findSubLabels(id).map((label) => label.contactLabelId)]),
    );
  }

  /** Who is in a team only for somebody else's sake. */
  private guardiansIn(contactLabelId: number): (member: Contact) => boolean {
    const labels = this.labelsOf(contactLabelId);
    return ({ addressLabels }) =>
      !addressLabels.some(
        (place) => isLive(place) && labels.has(place.contactLabelId) && place.clubRole.name !== 'Guardian',
      );
  }

  /** Of one kind, or without it all that is owed; false when that can't be found out. */
  async fees(
    contactLabelId: number,
    kind?: ProductTypeRecord['key'],
    type?: number,
    force = false,
  ): Promise<MemberFees[] | false> {
    const members = await this.members(contactLabelId);
    const club = this.clubs.getCurrentClub();
    const ids = members.map(({ userAccountId }) => userAccountId);
    if (!ids.length) return [];

    const [due, history] = await Promise.all([
      this.invoices.getPaymentsDue(ids, force),
      kind ? this.invoices.getPaymentsHistory(ids, [kind]) : { stripeInvoices: [] },
      this.autoPay.checkClubAutoPay(club),
    ]);
    if (!due || !history) return false;

    const isGuardian = this.isWholeClub(contactLabelId) ? () => false : this.guardiansIn(contactLabelId);
    const guardians = new Set(members.filter(isGuardian).map(({ userAccountId }) => userAccountId));
    // What a mother owes to another team is none of this coach's business.
    const fits = (invoice: Invoice) =>
      (!type || kindOf(invoice) === type) && [...concerned(invoice)].some((id) => !guardians.has(id));
    // Of an instalment plan only what is due now.
    const listed = new Set(ids);
    // Each of a family holds what was bought together, but only one of them owes it.
    const byPerson = (invoices: Invoice[]) => invoicesByDebtor(invoices, (id) => listed.has(id));
    const isDue = (invoice: Invoice) =>
      invoice.paymentDueTimestamp <= Date.now() && !this.deferred.isPutOff(invoice, club);
    const isWhole = this.isWholeClub(contactLabelId);
    const others = isWhole ? await this.ofOthers([...due, ...history.stripeInvoices], type) : [];
    if (!others) return false;

    const open = byPerson([
      ...due.filter((invoice) => fits(invoice) && (!!kind || isDue(invoice))),
      ...others.filter((invoice) => !isPaid(invoice)),
    ]);
    const paid = byPerson([...history.stripeInvoices.filter(fits), ...others].filter(isPaid));
    // Who has just left may still stand among the members.
    const people = new Map(members.map((member) => [member.userAccountId, member]));
    const gone = isWhole ? [...open.keys(), ...paid.keys()].filter((id) => !people.has(id)) : [];
    for (const [at, id] of [...new Set(gone)].entries()) {
      const name = {
        firstName: this.language.text('paymentCentre.deletedName'),
        lastName: this.language.text('paymentCentre.deletedMemberNo', { number: at + 1 }),
      };
      people.set(id, this.addressBook.getContactSync(id) ?? deletedMember(id, name));
    }
    return [...people.values()].map((contact) => {
      const invoices = open.get(contact.userAccountId) ?? [];
      const paidInvoices = paid.get(contact.userAccountId) ?? [];
      return {
        contact,
        invoices,
        paidInvoices,
        ...this.amounts(invoices, 'all'),
        amountPaid: sum(paidInvoices),
      };
    });
  }

  /**
   * What players were asked in a season for passes, or everybody but guardians for a membership; false when that can't be
   * found out.
   */
  async holders(
    contactLabelId: number,
    kind: 'membership' | 'pass',
    clubSeasonId: number,
    force = false,
  ): Promise<Holder[] | false> {
    const isMeant = (role: ClubRole) => (kind === 'pass' ? role.isPlayer : role.name !== 'Guardian');
    const members = await this.members(contactLabelId, isMeant);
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
        .filter((invoice) => kindOf(invoice) === type && invoice.clubSeasonId === clubSeasonId)
        .sort((one, other) => one.paymentDueTimestamp - other.paymentDueTimestamp),
    );
    return members.map((contact) => ({ contact, invoices: byMember.get(contact.userAccountId) ?? [] }));
  }

  /** Who has left may still owe something, and what they ordered is still to be handed over. */
  private async ofOthers(known: readonly Invoice[], type: number | undefined): Promise<Invoice[] | false> {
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

  amounts(
    invoices: readonly Invoice[],
    filter: FeeFilter,
  ): Pick<MemberFees, 'amountDue' | 'autoPay' | 'credit'> {
    const club = this.clubs.getCurrentClub();
    const counted = invoices.filter(
      (invoice) => isOpenInvoice(invoice) && (filter === 'all' || kindOf(invoice) === kinds[filter]),
    );
    const owed = counted.filter(isOwed);
    const taken = owed.filter((invoice) => this.autoPay.isInvoiceAutoPayAble(club, invoice));
    const byHand = owed.filter((invoice) => !taken.includes(invoice));
    const credit = sum(counted.filter(isCredit));
    return {
      amountDue: sum(byHand),
      credit,
      // Nobody owes less than nothing.
      autoPay: Math.max(0, sumAmounts([sum(taken), -credit])),
    };
  }
}

const sum = (invoices: readonly Invoice[]) => sumAmounts(invoices.map(chargedAmount));
