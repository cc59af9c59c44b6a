import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { type Outstanding, splitByLimit } from '@common/auto-pay-outstanding';
import { hasBankPayment } from '@common/invoices';
import { isDeletedMember, relativeIds } from '@common/members';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord } from '@common/wire/session';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { hasFailed, hasOpenLines } from '../../accounts/data/statements';
import { ClubInvoicesService } from './club-invoices.service';
import { PaymentUtilsService } from './payment-utils.service';
import type { PaymentsDueSummary } from './payments-due';
import { SettlementService } from './settlement.service';

/** A monthly statement, and the member that it is for. */
export interface MemberStatement {
  statement: AutoPayStatement;
  targetUser?: Contact;
}

export interface NextStatement extends Outstanding {
  user: Contact;
  thisMonth: number;
  nextMonth: number;
}

/** A member's deferred payments of one type, such as all that will be collected by card. */
export interface DeferredPayments {
  userAccountId: number;
  paymentType: 'STRIPE' | 'GOCARDLESS';
  /** The club's account that receives the direct debit. */
  goCardlessAccountId: number;
  /** The name of that account, if there are several balances. */
  title?: string;
  balance: number;
  /** When the payments will be collected, or -1 if the club has set no limit. */
  dueDate: number;
  /** When the next instalment among them is due, or -1 if there is none. */
  nextInstalment: number;
  invoices: Invoice[];
}

/** Loads a member's past payments, monthly statements and deferred payments. */
@Injectable({ providedIn: 'root' })
export class PaymentHistoryService {
  private readonly account = inject(UserAccountService);
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly clubInvoices = inject(ClubInvoicesService);
  private readonly dates = inject(DateTimeService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly rights = inject(RightsService);
  private readonly settlement = inject(SettlementService);

  /** Returns the id of the officer who answers questions about monthly payments, or 0 if there is none any more. */
  async getAutoPayOfficerId({ autoPayManagerId = 0 }: Pick<ClubRecord, 'autoPayManagerId'>): Promise<number> {
    // Users can't open a chat with themselves.
    const isOther = autoPayManagerId > 0 && autoPayManagerId !== this.account.getCurrentUser().userAccountId;
    const [member] = isOther ? await this.addressBook.getMissingContact(autoPayManagerId) : [];
    const isOfficer = member?.voucherAdministrator || member?.address.clubAccesses;
    return isOfficer && !isDeletedMember(member) ? autoPayManagerId : 0;
  }

  /**
   * Returns the paid invoices, beginning with the latest, and those that are being processed. After a failed request,
   * it returns false and shows a message.
   */
  async getPaidAndPendingInvoices(
    target: number,
  ): Promise<{ invoices: Invoice[]; pendingInvoices: Invoice[] } | false> {
    const [history, due] = await Promise.all([
      this.clubInvoices.getPaymentsHistory(target, []),
      this.paymentUtils.getPaymentsDue(target),
    ]);
    if (!history) return false;

    const sorted = [...history.stripeInvoices].sort((one, other) => other.paidTimestamp - one.paidTimestamp);
    const invoices = this.paymentUtils.sortDependents(await this.paymentUtils.sortGuests(sorted), target);
    const all = due ? [...due.onlyDueInvoices, ...due.upcomingInvoices] : [];
    return { invoices, pendingInvoices: all.filter(hasBankPayment) };
  }

  /** Returns the monthly statements that were paid or couldn't be collected. Throws an error if the request fails. */
  async getPastStatements(target: number): Promise<MemberStatement[]> {
    const [paid, failed] = await Promise.all([
      this.requestStatements(target, { onlyPaid: true }),
      this.requestStatements(target, { onlyFailed: true }),
    ]);
    const all = new Map([...paid, ...failed].map((one) => [one.autoPayStatementId, one]));
    return this.addMembers([...all.values()].sort((one, other) => other.linked - one.linked));
  }

  /**
   * Returns the monthly statements that will be collected next, and those that have failed. Throws an error if the
   * request fails.
   */
  async getOpenStatements(target: number) {
    const [pending, failed] = await Promise.all([
      this.requestStatements(target, { onlyPending: true }),
      this.requestStatements(target, { onlyFailed: true }),
    ]);
    return {
      failedAutoPay: await this.addMembers(failed.filter((one) => hasFailed(one) && hasOpenLines(one))),
      autoPayPending: await this.addMembers(pending.filter((one) => !(one.failed >= 1) && hasOpenLines(one))),
    };
  }

  /**
   * Calculates the next monthly statement for each member of a family. The server creates it on the first of the month.
   */
  async getNextStatements(
    { upcomingInvoices, onlyDueInvoices }: PaymentsDueSummary,
    pending: readonly AutoPayStatement[],
  ): Promise<NextStatement[]> {
    const club = this.clubs.getCurrentClub();
    if (!club.autoPayLimit) return [];

    const thisMonth = Date.now();
    const nextMonth = this.dates.getLocal().startOf('month').plus({ months: 1 }).toMillis();
    const listed = new Set(
      pending.flatMap(({ stripeInvoices }) => stripeInvoices.map(({ stripeInvoiceId }) => stripeInvoiceId)),
    );
    const taken = [
      ...upcomingInvoices.filter(({ paymentDueTimestamp }) => paymentDueTimestamp < nextMonth),
      ...onlyDueInvoices,
    ].filter(
      (invoice) =>
        !listed.has(invoice.stripeInvoiceId) &&
        !((invoice.autoPayStatementId ?? 0) >= 1) &&
        this.autoPay.isInvoiceAutoPayAble(club, invoice),
    );
    const ids = [...new Set(taken.map(({ userAccountId }) => userAccountId))].sort(
      (one, other) => one - other,
    );
    const members = (await Promise.all(ids.map((id) => this.addressBook.getMissingContact(id)))).flat();
    return members.flatMap((user) => {
      const own = taken.filter(({ userAccountId }) => userAccountId === user.userAccountId);
      const parts = splitByLimit(own, this.autoPay.checkUserAutoPayLimit(club, user));
      return parts.currentOutstanding.stripeInvoices.length ? [{ user, thisMonth, nextMonth, ...parts }] : [];
    });
  }

  /** Returns a member's deferred payments, or false if the request fails. */
  async getDeferredPayments(target: number): Promise<DeferredPayments[] | false> {
    const club = this.clubs.getCurrentClub();
    const due = await this.paymentUtils.getPaymentsDue(target);
    if (!due) return false;

    const invoices = [...due.onlyDueInvoices, ...due.upcomingInvoices].filter((invoice) =>
      this.settlement.isDeferred(invoice, club),
    );
    const groups = new Map<string, DeferredPayments>();
    for (const invoice of invoices) {
      const { deferredById = 0, userAccountId: owner, goCardlessMandateId = 0, deferred = 0 } = invoice;
      const [line] = invoice.invoiceProducts;
      const userAccountId = deferredById || owner;
      const paymentType = goCardlessMandateId > 1 ? 'GOCARDLESS' : 'STRIPE';
      const goCardlessAccountId =
        paymentType === 'GOCARDLESS' ? line?.goCardlessAccountId || club.goCardlessAccountId || 0 : 0;
      const key = `${userAccountId} ${paymentType} ${goCardlessAccountId}`;
      const known = groups.get(key) ?? {
        userAccountId,
        paymentType,
        goCardlessAccountId,
        balance: 0,
        invoices: [],
        dueDate: -1,
        nextInstalment: -1,
      };
      const days = club.deferredPaymentDays ?? 0;
      const isInstalment = (line?.instalmentCount ?? 1) > 1 && invoice.paymentDueTimestamp > Date.now();
      groups.set(key, {
        ...known,
        dueDate: earlierTime(known.dueDate, days > 0 && deferred > 0 ? deferred + days * DAY_MS : -1),
        nextInstalment: earlierTime(known.nextInstalment, isInstalment ? invoice.paymentDueTimestamp : -1),
        invoices: [...known.invoices, invoice],
      });
    }
    const isTold = groups.size > 1 && [...groups.values()].some((one) => one.goCardlessAccountId > 0);
    const balances = (isTold && (await this.clubInvoices.getDeferredBalances([target]))) || [];
    return [...groups.values()].map((group) => {
      const account = balances.find(
        ({ goCardlessAccountId: id = 0 }) => id > 0 && id === group.goCardlessAccountId,
      );
      const balance = sumAmounts(group.invoices.map(({ amount }) => amount));
      return { ...group, balance, ...(account?.title && { title: account.title }) };
    });
  }

  isCredit({ invoiceProducts: [line] }: Invoice): boolean {
    return line?.stripeProductTypeId === ProductType.Credit;
  }

  private async requestStatements(
    target: number,
    { onlyPending = false, onlyPaid = false, onlyFailed = false },
  ): Promise<AutoPayStatement[]> {
    const { userAccountId, dependants } = this.account.getCurrentUser();
    const own = [userAccountId, ...relativeIds(dependants, this.clubs.getCurrentClub().addressBookId)];
    // The treasurers of a section can see its members' payments, but not their statements.
    if (!own.includes(target) && !(await this.rights.hasAnyRight('canManagePayments'))) return [];
    return this.autoPay.getAutoPay(target, true, false, onlyPending, onlyPaid, onlyFailed);
  }

  private addMembers(statements: AutoPayStatement[]): Promise<MemberStatement[]> {
    return Promise.all(
      statements.map(async (statement) => {
        const [targetUser] = await this.addressBook.getMissingContact(statement.userAccountId);
        return { statement, ...(targetUser && { targetUser }) };
      }),
    );
  }
}

/** The earlier of two times, where -1 means that there is none. */
function earlierTime(one: number, other: number): number {
  return one === -1 || other === -1 ? Math.max(one, other) : Math.min(one, other);
}
