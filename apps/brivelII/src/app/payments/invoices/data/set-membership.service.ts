import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { type Markup, markup } from '@app/platform/data/markup';
import { MoneyService } from '@app/platform/data/money.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { amountDue, displayedAmounts, hasBankPayment, planTotal } from '@common/invoices';
import { fullName, isLive } from '@common/members';
import { ProductType } from '@common/product-type';
import { wait } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import { ClubInvoicesService } from './club-invoices.service';
import { paymentStatusKey } from './invoice-state';
import type { MembershipOption } from './membership-options';
import { PayerNotificationService } from './payer-notification.service';

/** If there are more members than this, the question shows their number instead of their names. */
const MAX_LISTED_NAMES = 7;
const PAUSE_BETWEEN_MEMBERS_MS = 300;

type Person = Pick<Contact, 'userAccountId' | 'firstName' | 'lastName'> &
  Partial<Pick<Contact, 'addressLabels'>>;

/** Assigns memberships and passes to members, who then have to pay for them. */
@Service()
export class SetMembershipService {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);
  private readonly progress = inject(ProgressService);
  private readonly toasts = inject(ToastService);
  private readonly payerNotifications = inject(PayerNotificationService);

  /** Asks for confirmation, and whether to notify the members. Returns undefined if the user cancels. */
  async confirmAssignment(
    option: MembershipOption,
    people: readonly Person[],
  ): Promise<{ notify: boolean } | undefined> {
    const question = this.confirmationQuestion(option, people);
    const isConfirmed = await this.alerts.confirm(undefined, question, 'Ok');
    return isConfirmed ? this.payerNotifications.askWhetherToNotify(people) : undefined;
  }

  /** Asks whether to assign the membership, with the members’ names, the price and the instalments. */
  private confirmationQuestion(option: MembershipOption, people: readonly Person[]): Markup {
    const isPass = option.stripeProductTypeId === ProductType.Pass;
    const values = {
      productTitle: optionTitle(option),
      productTypeName: this.membershipText(isPass ? 'pass' : 'membership'),
      price: this.formattedPrice(option),
    };
    // The names are inserted afterwards, because they contain markup and the rest is escaped.
    const question =
      people.length > 1
        ? this.membershipText('multiSetSentence', { ...values, memberList: NAMES_PLACEHOLDER })
        : this.membershipText('setSentence', { ...values, fullName: NAMES_PLACEHOLDER });
    const [textBefore = '', textAfter = ''] = question.split(NAMES_PLACEHOLDER);
    return markup`${textBefore}${this.memberNames(people)}${textAfter}${this.instalmentsText(option)}`;
  }

  private memberNames(people: readonly Person[]): Markup {
    if (people.length > MAX_LISTED_NAMES) {
      // The selection may include members without a team, such as volunteers.
      const teamless = people.filter(({ addressLabels }) => !addressLabels?.some(isLive));
      const values = { count: people.length, teamless: teamless.length };
      return markup`${this.membershipText('members', values)}`;
    }

    const and = ` ${this.membershipText('and')} `;
    let names = markup``;
    for (const [index, person] of people.entries()) {
      const isLast = index === people.length - 1;
      const separator = isLast ? and : ', ';
      names = markup`${names}${index > 0 ? separator : ''}<strong>${fullName(person)}</strong>`;
    }
    return names;
  }

  /** Describes the instalments, or returns an empty text if everything is paid at once. */
  private instalmentsText(option: MembershipOption): string {
    const { instalmentCount: count, instalmentPeriod: period, instalmentPeriodType: unit } = option;
    if (count < 2) return '';

    const fixedDates = option.displayOptions?.fixedInstalmentDates ?? [];
    const dates = fixedDates.map((date) => this.dates.toFormat(date, 'd MMM yyyy')).join(', ');
    const values = { total: this.formattedPrice(option), count, period, unit, dates };
    return ` ${this.membershipText(dates ? 'planOnDates' : 'plan', values)}`;
  }

  /**
   * Assigns a membership to one member. It replaces one that isn't paid yet. Returns false if that isn't possible,
   * which shows a message.
   */
  async assignToMember(
    option: MembershipOption,
    person: Person,
    { clubSeasonId, notify, invoices = [] }: { clubSeasonId: number; notify: boolean; invoices?: Invoice[] },
  ): Promise<Invoice[] | false> {
    const unpaidInvoices = invoices.filter(({ paidTimestamp }) => paidTimestamp === -1);
    if (!unpaidInvoices.length) {
      return this.assignOrOfferSecond(option, person, clubSeasonId, notify);
    }

    const isBeingPaid = unpaidInvoices.some(
      (invoice) => invoice.goCardlessStatus && !hasPaymentFailed(invoice),
    );
    if (isBeingPaid) {
      await this.alerts.showMessage('payments.memberships.processing', 'payments.memberships.processingText');
      return false;
    }

    const firstInstalment = unpaidInvoices.find((invoice) => !invoice.firstInstalmentInvoiceId);
    const replacedInvoice = firstInstalment ?? unpaidInvoices[0]!;
    const updatedInvoices = await this.replaceProduct(replacedInvoice, option, notify);
    if (updatedInvoices && updatedInvoices.length) return updatedInvoices;

    await this.alerts.showMessage(undefined, 'payments.memberships.conflict');
    return false;
  }

  /**
   * Assigns a membership to somebody who seems to have none. Somebody else may have assigned one meanwhile. If that is
   * already paid, the user can assign a second one.
   */
  private async assignOrOfferSecond(
    option: MembershipOption,
    person: Person,
    clubSeasonId: number,
    notify: boolean,
  ): Promise<Invoice[] | false> {
    const invoices = await this.assignNewMembership(option, person, clubSeasonId, notify);
    if (!invoices || !hasAlreadyPaid(option, invoices)) return invoices;

    const allInvoices = await this.offerSecondMembership(option, person, invoices, notify);
    return allInvoices || invoices;
  }

  /** Assigns a membership. If the member already has another unpaid one, this replaces it after a confirmation. */
  private async assignNewMembership(
    option: MembershipOption,
    person: Person,
    clubSeasonId: number,
    notify: boolean,
  ): Promise<Invoice[] | false> {
    const invoices = await this.requestInvoices(option, person.userAccountId, clubSeasonId, {
      notifyUser: notify,
    });
    if (!invoices) return false;

    if (isOtherMembershipDue(option, invoices)) {
      const isConfirmed = await this.confirmReplacement(option, [{ person, invoices }]);
      if (!isConfirmed) return false;
    }
    return this.changeToOption(option, invoices, notify);
  }

  /**
   * Assigns a membership to several members. Returns the new invoices of those for whom it worked. `listedInvoiceIds`
   * contains the invoices that the user has seen in the list. Other unpaid memberships are only replaced after a
   * confirmation.
   */
  async assignToMembers(
    option: MembershipOption,
    people: readonly Person[],
    clubSeasonId: number,
    notify: boolean,
    listedInvoiceIds: ReadonlySet<number> = new Set(),
  ): Promise<Map<number, Invoice[]>> {
    const results: AssignmentResults = {
      invoicesById: new Map(),
      failedNames: [],
      explanations: [],
      paidInvoices: [],
      unlistedMemberships: [],
    };
    // Members with a concession keep it. When users select many members, they probably don't want to charge students the
    // full price.
    const keepsConcessions = people.length > 1;
    const assignment = { option, clubSeasonId, notify, listedInvoiceIds, keepsConcessions };
    await this.progress.runWithProgress('payments.memberships.setting', people, async (person) => {
      await this.assignToListedMember(person, assignment, results);
      const isLastPerson = person === people.at(-1);
      if (!isLastPerson) {
        await wait(PAUSE_BETWEEN_MEMBERS_MS);
      }
    });
    await this.replaceUnlistedMemberships(option, results, notify);

    const [person] = people;
    const [paidInvoices] = results.paidInvoices;
    if (person && people.length === 1 && paidInvoices) {
      const allInvoices = await this.offerSecondMembership(option, person, paidInvoices, notify);
      if (!allInvoices) return results.invoicesById;

      results.invoicesById.set(person.userAccountId, allInvoices);
      results.explanations = [];
    }
    await this.reportResults(results);
    return results.invoicesById;
  }

  /** Assigns a membership to one of several members, and adds what happened to the results. */
  private async assignToListedMember(
    person: Person,
    assignment: Assignment,
    results: AssignmentResults,
  ): Promise<void> {
    const { option, clubSeasonId, notify } = assignment;
    const invoices = await this.requestInvoices(option, person.userAccountId, clubSeasonId, {
      notifyUser: notify,
    });
    const isUnlisted =
      !!invoices &&
      isOtherMembershipDue(option, invoices) &&
      !assignment.listedInvoiceIds.has(invoices[0]!.stripeInvoiceId);
    if (isUnlisted) {
      results.unlistedMemberships.push({ person, invoices });
      return;
    }

    const concession = invoices && assignment.keepsConcessions ? keptConcession(option, invoices) : undefined;
    const mustChange = !!invoices && !concession;
    const updatedInvoices = mustChange ? await this.changeToOption(option, invoices, notify) : invoices;
    this.addResult(results, option, person, updatedInvoices, concession);
  }

  /** Notes whether a member has got the membership or, if not, the reason. */
  private addResult(
    results: AssignmentResults,
    option: MembershipOption,
    person: Person,
    invoices: Invoice[] | false,
    concession: string | undefined,
  ): void {
    const name = fullName(person);
    if (!invoices) {
      results.failedNames.push(name);
    } else if (hasAlreadyPaid(option, invoices)) {
      results.paidInvoices.push(invoices);
      results.explanations.push(this.membershipText(paymentTextKey(invoices), { name }));
    } else if (concession) {
      results.explanations.push(this.membershipText('keepsRate', { name, rate: concession }));
    } else {
      results.invoicesById.set(person.userAccountId, invoices);
    }
  }

  /** Replaces the memberships that the user hasn't seen in the list, if they confirm it. */
  private async replaceUnlistedMemberships(
    option: MembershipOption,
    results: AssignmentResults,
    notify: boolean,
  ): Promise<void> {
    const { unlistedMemberships, invoicesById, failedNames } = results;
    if (!unlistedMemberships.length) return;

    const isConfirmed = await this.confirmReplacement(option, unlistedMemberships);
    if (!isConfirmed) return;

    for (const { person, invoices } of unlistedMemberships) {
      const updatedInvoices = await this.changeToOption(option, invoices, notify);
      if (updatedInvoices) {
        invoicesById.set(person.userAccountId, updatedInvoices);
      } else {
        failedNames.push(fullName(person));
      }
    }
  }

  /** Says how many members have got the membership, and why others haven't. */
  private async reportResults({ invoicesById, failedNames, explanations }: AssignmentResults): Promise<void> {
    const successText = this.membershipText('invoicesCreated', { count: invoicesById.size });
    if (!failedNames.length && !explanations.length) {
      void this.toasts.presentToast(successText);
      return;
    }

    const failedText = failedNames.length
      ? [this.membershipText('failedFor', { name: failedNames.join(', ') })]
      : [];
    await this.alerts.showMessage(successText, [...failedText, ...explanations].join('\n'));
  }

  /**
   * Offers to assign another membership to somebody who has already paid for one, such as a trial month. Returns false
   * if they already have this one.
   */
  private async offerSecondMembership(
    option: MembershipOption,
    person: Person,
    paidInvoices: Invoice[],
    notify: boolean,
  ): Promise<Invoice[] | false> {
    const name = fullName(person);
    const titles = paidInvoices.flatMap(({ invoiceProducts }) => invoiceProducts.map(({ title }) => title));
    if (titles.includes(option.title)) {
      const instalments = paidInvoices.filter(
        ({ invoiceProducts }) => invoiceProducts[0]?.title === option.title,
      );
      if (hasCancelledInstalments(instalments)) {
        return this.offerRemainingInstalments(option, person, instalments, notify);
      }
      await this.showPaidMembership(option, paidInvoices, name);
      return false;
    }

    const paidTitles = [...new Set(titles)].join(', ');
    const values = { name, held: paidTitles, title: optionTitle(option) };
    const question = this.membershipText('asWell', values);
    const isConfirmed = await this.alerts.confirm(undefined, question, 'Ok');
    if (!isConfirmed) return false;

    const newInvoices = await this.createInvoices(option, person.userAccountId, notify);
    return newInvoices ? [...paidInvoices, ...newInvoices] : false;
  }

  /** Says that somebody has paid for this membership. If it was at another rate, also says how to change that. */
  private async showPaidMembership(option: MembershipOption, paidInvoices: Invoice[], name: string) {
    const textKey = paymentTextKey(paidInvoices);
    const text = this.membershipText(textKey, { name });
    const [firstInvoice] = paidInvoices;
    const canChange = textKey === 'hasPaid' && !!firstInvoice && isForOtherProduct(option, firstInvoice);
    if (canChange) {
      const nextStep = this.membershipText('refundFirst', { title: optionTitle(option) });
      await this.alerts.showMessage(text, nextStep);
    } else {
      await this.alerts.showMessage(undefined, text);
    }
  }

  /**
   * Offers to charge the remaining instalments. They were cancelled if the member was declined after the first one, and
   * accepted later.
   */
  private async offerRemainingInstalments(
    option: MembershipOption,
    person: Person,
    paidInstalments: Invoice[],
    notify: boolean,
  ): Promise<Invoice[] | false> {
    const question = this.membershipText('askForRest', {
      name: fullName(person),
      title: option.title,
      paid: paidInstalments.length,
      count: instalmentCount(paidInstalments),
    });
    const isConfirmed = await this.alerts.confirm(undefined, question, 'Ok');
    if (!isConfirmed) return false;

    const { clubSeasonId } = paidInstalments[0]!;
    return this.requestInvoices(option, person.userAccountId, clubSeasonId, {
      notifyUser: notify,
      asksForRest: true,
    });
  }

  /** Asks whether to replace a membership that somebody else may have just assigned. */
  private confirmReplacement(
    option: MembershipOption,
    replacedMemberships: readonly MemberInvoices[],
  ): Promise<boolean> {
    const lines = replacedMemberships.map(({ person, invoices }) => {
      const title = invoices[0]?.invoiceProducts[0]?.title ?? '';
      return `${fullName(person)}: “${title}”`;
    });
    const values = { list: lines.join('\n'), title: optionTitle(option) };
    return this.alerts.confirm(undefined, this.membershipText('otherAsked', values), 'Ok');
  }

  /** Changes unpaid invoices to this membership and its current price. */
  private async changeToOption(
    option: MembershipOption,
    invoices: Invoice[],
    notifyUser: boolean,
  ): Promise<Invoice[] | false> {
    const [firstInvoice] = invoices;
    const isUpToDate = !firstInvoice || hasCurrentPrice(option, firstInvoice);
    if (isUpToDate || invoices.some(isSettled)) return invoices;

    return this.replaceProduct(firstInvoice, option, notifyUser);
  }

  private replaceProduct(
    invoice: Invoice,
    option: MembershipOption,
    notifyUser: boolean,
  ): Promise<Invoice[] | false> {
    return this.invoices.transferInvoicesProduct({
      stripeInvoiceId: invoice.stripeInvoiceId,
      stripeInvoiceProductId: option.currentStripeInvoiceProductId,
      targetUserAccountId: invoice.userAccountId,
      notifyUser,
      before: displayedAmounts(invoice),
    });
  }

  private createInvoices(
    option: MembershipOption,
    userAccountId: number,
    sendNotification: boolean,
  ): Promise<Invoice[] | false> {
    const stripeInvoiceProductId = option.currentStripeInvoiceProductId;
    return this.invoices.createInvoices({
      targetUserAccountId: userAccountId,
      eventFixtureId: -1,
      description: '',
      paymentDueDate: -1,
      sendNotification,
      invoiceItems: [{ stripeInvoiceProductId, userAccountId, notes: '' }],
    });
  }

  /**
   * Requests the invoices for a membership or a pass. If the member already has a membership, the server returns its
   * invoices and creates none.
   */
  private async requestInvoices(
    option: MembershipOption,
    userAccountId: number,
    clubSeasonId: number,
    { notifyUser, asksForRest = false }: { notifyUser: boolean; asksForRest?: boolean },
  ): Promise<Invoice[] | false> {
    const isMembership = option.stripeProductTypeId === ProductType.Membership;
    if (!isMembership) return this.createInvoices(option, userAccountId, notifyUser);

    const stripeInvoiceProductId = option.currentStripeInvoiceProductId;
    const invoicesById = await this.invoices.confirmMembership({
      confirmMembershipJson: [{ userAccountId, stripeInvoiceProductId }],
      notifyUser,
      clubSeasonId,
      asksForRest,
    });
    return invoicesById ? (invoicesById[userAccountId] ?? false) : false;
  }

  private formattedPrice(option: MembershipOption): string {
    return this.money.format(planTotal(option), this.clubs.getCurrentClub().currency);
  }

  private membershipText(key: string, values?: Record<string, unknown>): string {
    return this.language.text(`payments.memberships.${key}`, values);
  }
}

/** A member with their existing invoices. */
interface MemberInvoices {
  person: Person;
  invoices: Invoice[];
}

/** How a membership is assigned to several members. */
interface Assignment {
  option: MembershipOption;
  clubSeasonId: number;
  notify: boolean;
  /** The ids of the invoices that the user has seen in the list. */
  listedInvoiceIds: ReadonlySet<number>;
  keepsConcessions: boolean;
}

/** What has happened while a membership was assigned to several members. */
interface AssignmentResults {
  /** The invoices of the members who have got the membership. */
  invoicesById: Map<number, Invoice[]>;
  failedNames: string[];
  /** Texts that say why certain members haven't got the membership. */
  explanations: string[];
  /** The invoices of the members who have already paid for a membership. */
  paidInvoices: Invoice[][];
  /** Other unpaid memberships that the user hasn't seen in the list. */
  unlistedMemberships: MemberInvoices[];
}

/** Whether the member has an unpaid invoice for another membership. */
function isOtherMembershipDue({ title }: MembershipOption, [firstInvoice]: Invoice[]): boolean {
  if (!firstInvoice || isSettled(firstInvoice)) return false;
  return firstInvoice.invoiceProducts.every((product) => product.title !== title);
}

const isSettled = (invoice: Invoice) => invoice.paidTimestamp > -1 || hasBankPayment(invoice);

/** How many instalments the plan had at first, including cancelled ones. */
const instalmentCount = ([firstInvoice]: readonly Invoice[]) =>
  firstInvoice?.invoiceProducts[0]?.instalmentCount ?? 1;

/** Whether some instalments were paid and the club has cancelled the others. */
const hasCancelledInstalments = (instalments: readonly Invoice[]) =>
  instalments.every(isSettled) && instalments.length < instalmentCount(instalments);

/** Whether the invoice has the current price of the option, because the club may have changed it. */
function hasCurrentPrice(option: MembershipOption, { stripeInvoiceItems }: Invoice): boolean {
  const currentPriceId = option.currentStripeInvoiceProductId;
  return stripeInvoiceItems.every(
    (item) => item.stripeInvoiceProduct.stripeInvoiceProductId === currentPriceId,
  );
}

function isForOtherProduct({ stripeProductId }: MembershipOption, { stripeInvoiceItems }: Invoice): boolean {
  return stripeInvoiceItems.every((item) => item.stripeInvoiceProduct?.stripeProductId !== stripeProductId);
}

/** The name of the member's current concession, if they would now get the same membership at the full price. */
function keptConcession(option: MembershipOption, [firstInvoice]: Invoice[]): string | undefined {
  const product = firstInvoice?.invoiceProducts[0];
  const isSameMembership = product?.title === option.title;
  const isFullPrice = !option.concession;
  if (!isSameMembership || !isFullPrice || !product.concession) return undefined;

  return product.displayName || product.concession.concessionType;
}

/** The key of the text that says that a member has paid, or that their bank is still processing the payment. */
const paymentTextKey = ([firstInvoice]: Invoice[]) =>
  firstInvoice && firstInvoice.paidTimestamp > -1 ? 'hasPaid' : 'isPaying';

const hasPaymentFailed = (invoice: Invoice) => paymentStatusKey(invoice) === 'payments.status.FAILED';

/** Whether the member had paid before. A free membership counts as paid at once, so it must be another one. */
function hasAlreadyPaid(option: MembershipOption, [firstInvoice]: Invoice[]): boolean {
  if (!firstInvoice || !isSettled(firstInvoice)) return false;
  return amountDue(firstInvoice) > 0 || isForOtherProduct(option, firstInvoice);
}

/** Stands for the names until they are inserted. No text contains this character. */
const NAMES_PLACEHOLDER = '\u0001';

/** The name of the membership, with the concession if there is one. */
function optionTitle({ title, displayName, concession }: MembershipOption): string {
  if (!concession) return title;
  const concessionName = displayName || concession.concessionType;
  return concessionName ? `${title}, ${concessionName}` : title;
}
