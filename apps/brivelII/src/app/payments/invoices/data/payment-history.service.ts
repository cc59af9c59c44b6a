import { inject, Service } from '@angular/core';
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
import { hasFailed, hasUncollectedInvoices } from '../../accounts/data/statements';
import { ClubInvoicesService } from './club-invoices.service';
import { PayerInvoicesService } from './payer-invoices.service';
import { PaymentUtilsService } from './payment-utils.service';
import type { PaymentsDueSummary } from './payments-due';
import { SettlementService } from './settlement.service';

/** A monthly statement, and the member that it is for. */
export interface MemberStatement {
  statement: AutoPayStatement;
  targetUser?: Contact;
}

/** What a member's next monthly payment will take. */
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
  /** The name of the account, if the member has deferred payments for several accounts. */
  title?: string;
  balance: number;
  /** When the payments will be collected, or -1 if the club has set no limit. */
  dueDate: number;
  /** When the next instalment among these payments is due, or -1 if there is none. */
  nextInstalment: number;
  invoices: Invoice[];
}

/** Loads a member's past payments, monthly statements and deferred payments. */
@Service()
export class PaymentHistoryService {
  private readonly account = inject(UserAccountService);
  private readonly autoPay = inject(AutoPayService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly dates = inject(DateTimeService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly rights = inject(RightsService);
  private readonly settlement = inject(SettlementService);

  /**
   * Returns the id of the officer who answers questions about monthly payments. Returns 0 if the club has none any more,
   * or if it is the user, who can't open a chat with themselves.
   */
  async getAutoPayOfficerId({ autoPayManagerId = 0 }: Pick<ClubRecord, 'autoPayManagerId'>): Promise<number> {
    const isCurrentUser = autoPayManagerId === this.account.getCurrentUser().userAccountId;
    if (autoPayManagerId <= 0 || isCurrentUser) return 0;

    const [member] = await this.addressBook.getMissingContact(autoPayManagerId);
    if (!member || isDeletedMember(member)) return 0;

    const isOfficer = member.voucherAdministrator || !!member.address.clubAccesses;
    return isOfficer ? autoPayManagerId : 0;
  }

  /**
   * Returns the paid invoices, beginning with the latest, and those that are being processed. If the request fails, it
   * shows a message and returns false.
   */
  async getPaidAndPendingInvoices(
    userAccountId: number,
  ): Promise<{ invoices: Invoice[]; pendingInvoices: Invoice[] } | false> {
    const [history, paymentsDue] = await Promise.all([
      this.payerInvoices.getPaymentsHistory(userAccountId, []),
      this.paymentUtils.getPaymentsDue(userAccountId),
    ]);
    if (!history) return false;

    const latestFirst = [...history.stripeInvoices].sort((a, b) => b.paidTimestamp - a.paidTimestamp);
    const invoicesWithGuests = await this.paymentUtils.sortGuests(latestFirst);
    const unpaidInvoices = paymentsDue ? allInvoicesOf(paymentsDue) : [];
    return {
      invoices: this.paymentUtils.sortDependents(invoicesWithGuests, userAccountId),
      pendingInvoices: unpaidInvoices.filter((invoice) => hasBankPayment(invoice)),
    };
  }

  /** Returns the monthly statements that were paid or couldn't be collected. Throws an error if the request fails. */
  async getPastStatements(userAccountId: number): Promise<MemberStatement[]> {
    const [paidStatements, failedStatements] = await Promise.all([
      this.requestStatements(userAccountId, { onlyPaid: true }),
      this.requestStatements(userAccountId, { onlyFailed: true }),
    ]);
    // A statement that was paid after a failure is in both lists.
    const statementsById = new Map(
      [...paidStatements, ...failedStatements].map((statement) => [statement.autoPayStatementId, statement]),
    );
    const latestFirst = [...statementsById.values()].sort((a, b) => b.linked - a.linked);
    return this.addMembers(latestFirst);
  }

  /**
   * Returns the monthly statements that will be collected next, and those that have failed. Throws an error if the
   * request fails.
   */
  async getOpenStatements(userAccountId: number) {
    const [pendingStatements, failedStatements] = await Promise.all([
      this.requestStatements(userAccountId, { onlyPending: true }),
      this.requestStatements(userAccountId, { onlyFailed: true }),
    ]);
    const openFailedStatements = failedStatements.filter(
      (statement) => hasFailed(statement) && hasUncollectedInvoices(statement),
    );
    const openPendingStatements = pendingStatements.filter((statement) => {
      const hasFailedBefore = statement.failed >= 1;
      return !hasFailedBefore && hasUncollectedInvoices(statement);
    });
    return {
      failedAutoPay: await this.addMembers(openFailedStatements),
      autoPayPending: await this.addMembers(openPendingStatements),
    };
  }

  /**
   * Calculates the next monthly statement for each member of a family. The server creates it on the first of the month.
   */
  async getNextStatements(
    { upcomingInvoices, onlyDueInvoices }: PaymentsDueSummary,
    pendingStatements: readonly AutoPayStatement[],
  ): Promise<NextStatement[]> {
    const club = this.clubs.getCurrentClub();
    if (!club.autoPayLimit) return [];

    const thisMonth = Date.now();
    const nextMonth = this.dates.getLocal().startOf('month').plus({ months: 1 }).toMillis();
    const pendingInvoices = pendingStatements.flatMap(({ stripeInvoices }) => stripeInvoices);
    const pendingIds = new Set(pendingInvoices.map(({ stripeInvoiceId }) => stripeInvoiceId));
    const dueThisMonth = upcomingInvoices.filter((invoice) => invoice.paymentDueTimestamp < nextMonth);
    const invoices = [...dueThisMonth, ...onlyDueInvoices].filter((invoice) => {
      const isOnStatement = pendingIds.has(invoice.stripeInvoiceId) || (invoice.autoPayStatementId ?? 0) >= 1;
      return !isOnStatement && this.autoPay.isInvoiceAutoPayAble(club, invoice);
    });

    const payerIds = [...new Set(invoices.map(({ userAccountId }) => userAccountId))].sort((a, b) => a - b);
    const payers = await Promise.all(payerIds.map((id) => this.addressBook.getMissingContact(id)));
    return payers.flat().flatMap((user) => {
      const payerInvoices = invoices.filter(({ userAccountId }) => userAccountId === user.userAccountId);
      const outstanding = splitByLimit(payerInvoices, this.autoPay.checkUserAutoPayLimit(club, user));
      const isEmpty = !outstanding.currentOutstanding.stripeInvoices.length;
      return isEmpty ? [] : [{ user, thisMonth, nextMonth, ...outstanding }];
    });
  }

  /** Returns a member's deferred payments, or false if the request fails. */
  async getDeferredPayments(userAccountId: number): Promise<DeferredPayments[] | false> {
    const club = this.clubs.getCurrentClub();
    const paymentsDue = await this.paymentUtils.getPaymentsDue(userAccountId);
    if (!paymentsDue) return false;

    const deferredInvoices = allInvoicesOf(paymentsDue).filter((invoice) =>
      this.settlement.isDeferred(invoice, club),
    );
    const payments = groupDeferredInvoices(deferredInvoices, club);
    const needsAccountNames =
      payments.length > 1 && payments.some(({ goCardlessAccountId }) => goCardlessAccountId > 0);
    if (!needsAccountNames) return payments;

    const balances = (await this.invoices.getDeferredBalances([userAccountId])) || [];
    return payments.map((payment) => {
      const accountId = payment.goCardlessAccountId;
      const account = balances.find((balance) => accountId > 0 && balance.goCardlessAccountId === accountId);
      return account?.title ? { ...payment, title: account.title } : payment;
    });
  }

  isCredit({ invoiceProducts: [product] }: Invoice): boolean {
    return product?.stripeProductTypeId === ProductType.Credit;
  }

  private async requestStatements(
    userAccountId: number,
    { onlyPending = false, onlyPaid = false, onlyFailed = false },
  ): Promise<AutoPayStatement[]> {
    const currentUser = this.account.getCurrentUser();
    const dependantIds = relativeIds(currentUser.dependants, this.clubs.getCurrentClub().addressBookId);
    const isInFamily = [currentUser.userAccountId, ...dependantIds].includes(userAccountId);
    // The treasurers of a section can see its members' payments, but not their statements.
    const canSeeStatements = isInFamily || (await this.rights.hasAnyRight('canManagePayments'));
    if (!canSeeStatements) return [];

    return this.autoPay.getFamilyStatements(userAccountId, { onlyPending, onlyPaid, onlyFailed });
  }

  /** Adds to each statement the member that it is for. */
  private addMembers(statements: AutoPayStatement[]): Promise<MemberStatement[]> {
    return Promise.all(
      statements.map(async (statement) => {
        const [targetUser] = await this.addressBook.getMissingContact(statement.userAccountId);
        return { statement, ...(targetUser && { targetUser }) };
      }),
    );
  }
}

const allInvoicesOf = ({ onlyDueInvoices, upcomingInvoices }: PaymentsDueSummary): Invoice[] => [
  ...onlyDueInvoices,
  ...upcomingInvoices,
];

/** Combines the deferred invoices that will be collected together: from the same person, and for the same account. */
function groupDeferredInvoices(deferredInvoices: Invoice[], club: ClubRecord): DeferredPayments[] {
  const invoicesByCollection = new Map<string, Invoice[]>();
  for (const invoice of deferredInvoices) {
    const { userAccountId, paymentType, goCardlessAccountId } = collectionOf(invoice, club);
    const key = `${userAccountId} ${paymentType} ${goCardlessAccountId}`;
    const previousInvoices = invoicesByCollection.get(key) ?? [];
    invoicesByCollection.set(key, [...previousInvoices, invoice]);
  }
  return [...invoicesByCollection.values()].map((invoices) => ({
    ...collectionOf(invoices[0]!, club),
    balance: sumAmounts(invoices.map(({ amount }) => amount)),
    dueDate: earliestTime(invoices.map((invoice) => collectionTime(invoice, club))),
    nextInstalment: earliestTime(invoices.map(upcomingInstalmentTime)),
    invoices,
  }));
}

/** From whom a deferred payment will be collected, in which way, and for which account of the club. */
function collectionOf(
  invoice: Invoice,
  club: ClubRecord,
): Pick<DeferredPayments, 'userAccountId' | 'paymentType' | 'goCardlessAccountId'> {
  const userAccountId = invoice.deferredById || invoice.userAccountId;
  const isDirectDebit = (invoice.goCardlessMandateId ?? 0) > 1;
  if (!isDirectDebit) return { userAccountId, paymentType: 'STRIPE', goCardlessAccountId: 0 };

  const productAccountId = invoice.invoiceProducts[0]?.goCardlessAccountId;
  const goCardlessAccountId = productAccountId || club.goCardlessAccountId || 0;
  return { userAccountId, paymentType: 'GOCARDLESS', goCardlessAccountId };
}

/** When a deferred payment will be collected, or -1 if the club has set no limit. */
function collectionTime({ deferred: deferredAt = 0 }: Invoice, club: ClubRecord): number {
  const maximumDays = club.deferredPaymentDays ?? 0;
  const hasLimit = maximumDays > 0 && deferredAt > 0;
  return hasLimit ? deferredAt + maximumDays * DAY_MS : -1;
}

/** When an instalment is due, or -1 if it is already due or the invoice isn't paid in instalments. */
function upcomingInstalmentTime({ invoiceProducts: [product], paymentDueTimestamp }: Invoice): number {
  const isInstalment = (product?.instalmentCount ?? 1) > 1;
  return isInstalment && paymentDueTimestamp > Date.now() ? paymentDueTimestamp : -1;
}

/** The earliest of several times, where -1 means that there is none. */
function earliestTime(timestamps: number[]): number {
  const existingTimestamps = timestamps.filter((timestamp) => timestamp !== -1);
  return existingTimestamps.length ? Math.min(...existingTimestamps) : -1;
}
