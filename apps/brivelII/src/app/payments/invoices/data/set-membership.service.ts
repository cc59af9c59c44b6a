import { inject, Injectable } from '@angular/core';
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
import { PayerNotificationService } from './payers-told.service';

/** If there are more members than this, the question shows their number instead of their names. */
const MAX_LISTED_NAMES = 7;
const PAUSE_BETWEEN_MEMBERS_MS = 300;

type Person = Pick<Contact, 'userAccountId' | 'firstName' | 'lastName'> &
  Partial<Pick<Contact, 'addressLabels'>>;

/** Assigns memberships and passes to members, who then have to pay for them. */
@Injectable({ providedIn: 'root' })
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
    if (!(await this.alerts.confirm(undefined, this.confirmationQuestion(option, people), 'Ok')))
      return undefined;
    return this.payerNotifications.askWhetherToNotify(people);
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
    const open = invoices.filter(({ paidTimestamp }) => paidTimestamp === -1);
    if (!open.length) {
      // Somebody else may have assigned another membership meanwhile.
      const made = await this.assignNewMembership(option, person, clubSeasonId, notify);
      if (!made || !hasAlreadyPaid(option, made)) return made;
      return (await this.offerSecondMembership(option, person, made, notify)) || made;
    }
    if (open.some((invoice) => invoice.goCardlessStatus && !hasPaymentFailed(invoice))) {
      await this.alerts.showMessage('payments.memberships.processing', 'payments.memberships.processingText');
      return false;
    }

    const first = open.find(({ firstInstalmentInvoiceId = 0 }) => !firstInstalmentInvoiceId) ?? open[0]!;
    const updated = await this.invoices.transferInvoicesProduct({
      stripeInvoiceId: first.stripeInvoiceId,
      stripeInvoiceProductId: option.currentStripeInvoiceProductId,
      targetUserAccountId: first.userAccountId,
      notifyUser: notify,
      before: displayedAmounts(first),
    });
    if (updated && updated.length) return updated;

    await this.alerts.showMessage(undefined, 'payments.memberships.conflict');
    return false;
  }

  /**
   * Assigns a membership to several members. Returns the new invoices of those for whom it worked. `shown` contains the
   * invoices that the user has seen in the list. Other unpaid memberships are only replaced after a confirmation.
   */
  async assignToMembers(
    option: MembershipOption,
    people: readonly Person[],
    clubSeasonId: number,
    notify: boolean,
    shown: ReadonlySet<number> = new Set(),
  ): Promise<Map<number, Invoice[]>> {
    const made = new Map<number, Invoice[]>();
    const failed: string[] = [];
    const others: string[] = [];
    const paid: Invoice[][] = [];
    const unseen: MemberInvoices[] = [];
    const say = (key: string, values: Record<string, unknown>) =>
      this.language.text(`payments.memberships.${key}`, values);
    await this.progress.each('payments.memberships.setting', people, async (person) => {
      const asked = await this.requestInvoices(option, person.userAccountId, clubSeasonId, notify);
      const name = fullName(person);
      const rate = asked && people.length > 1 && keptConcession(option, asked);
      const isUnseen = asked && isOtherMembershipDue(option, asked) && !shown.has(asked[0]!.stripeInvoiceId);
      // Members with a concession keep it. When users select many members, they probably don't want to charge students
      // the full price.
      const invoices = asked && !rate && !isUnseen ? await this.changeToOption(option, asked, notify) : asked;
      if (isUnseen) {
        unseen.push({ person, invoices: asked });
      } else if (!invoices) {
        failed.push(name);
      } else if (hasAlreadyPaid(option, invoices)) {
        paid.push(invoices);
        others.push(say(paymentTextKey(invoices), { name }));
      } else if (rate) {
        others.push(say('keepsRate', { name, rate }));
      } else {
        made.set(person.userAccountId, invoices);
      }
      if (person !== people.at(-1)) {
        await wait(PAUSE_BETWEEN_MEMBERS_MS);
      }
    });
    if (unseen.length && (await this.confirmReplacement(option, unseen))) {
      for (const { person, invoices } of unseen) {
        const changed = await this.changeToOption(option, invoices, notify);
        if (changed) {
          made.set(person.userAccountId, changed);
        } else {
          failed.push(fullName(person));
        }
      }
    }
    const [person] = people;
    if (person && people.length === 1 && paid[0]) {
      const invoices = await this.offerSecondMembership(option, person, paid[0], notify);
      if (!invoices) return made;
      made.set(person.userAccountId, invoices);
      others.length = 0;
    }
    const done = say('invoicesCreated', { count: made.size });
    if (!failed.length && !others.length) {
      void this.toasts.presentToast(done);
    } else {
      await this.alerts.showMessage(
        done,
        [...(failed.length ? [say('failedFor', { name: failed.join(', ') })] : []), ...others].join('\n'),
      );
    }
    return made;
  }

  /**
   * Offers to assign another membership to somebody who has already paid for one, such as a trial month. Returns false
   * if they already have this one.
   */
  private async offerSecondMembership(
    option: MembershipOption,
    person: Person,
    held: Invoice[],
    notify: boolean,
  ): Promise<Invoice[] | false> {
    const name = fullName(person);
    const titles = held.flatMap(({ invoiceProducts }) => invoiceProducts.map((line) => line.title));
    if (titles.includes(option.title)) {
      const plan = held.filter(({ invoiceProducts }) => invoiceProducts[0]?.title === option.title);
      if (hasCancelledInstalments(plan)) return this.offerRemainingInstalments(option, person, plan, notify);
      await this.alerts.showMessage(
        undefined,
        this.language.text(`payments.memberships.${paymentTextKey(held)}`, { name }),
      );
      return false;
    }

    const values = { name, held: [...new Set(titles)].join(', '), title: optionTitle(option) };
    const question = this.language.text('payments.memberships.asWell', values);
    if (!(await this.alerts.confirm(undefined, question, 'Ok'))) return false;

    const made = await this.createInvoices(option, person.userAccountId, notify);
    return made && [...held, ...made];
  }

  /**
   * Offers to charge the remaining instalments. They were cancelled if the member was declined after the first one, and
   * accepted later.
   */
  private async offerRemainingInstalments(
    option: MembershipOption,
    person: Person,
    plan: Invoice[],
    notify: boolean,
  ): Promise<Invoice[] | false> {
    const question = this.language.text('payments.memberships.askForRest', {
      name: fullName(person),
      title: option.title,
      paid: plan.length,
      count: instalmentCount(plan),
    });
    if (!(await this.alerts.confirm(undefined, question, 'Ok'))) return false;
    const { clubSeasonId } = plan[0]!;
    return this.requestInvoices(option, person.userAccountId, clubSeasonId, notify, true);
  }

  private async assignNewMembership(
    option: MembershipOption,
    person: Person,
    clubSeasonId: number,
    notify: boolean,
  ): Promise<Invoice[] | false> {
    const invoices = await this.requestInvoices(option, person.userAccountId, clubSeasonId, notify);
    if (!invoices) return false;
    const isSure =
      !isOtherMembershipDue(option, invoices) ||
      (await this.confirmReplacement(option, [{ person, invoices }]));
    return isSure && this.changeToOption(option, invoices, notify);
  }

  /** Asks whether to replace a membership that somebody else may have just assigned. */
  private confirmReplacement(option: MembershipOption, asked: readonly MemberInvoices[]): Promise<boolean> {
    const list = asked
      .map(
        ({ person, invoices: [first] }) => `${fullName(person)}: “${first?.invoiceProducts[0]?.title ?? ''}”`,
      )
      .join('\n');
    const question = this.language.text('payments.memberships.otherAsked', {
      list,
      title: optionTitle(option),
    });
    return this.alerts.confirm(undefined, question, 'Ok');
  }

  /** Changes unpaid invoices to this membership and its current price. */
  private async changeToOption(
    option: MembershipOption,
    invoices: Invoice[],
    notifyUser: boolean,
  ): Promise<Invoice[] | false> {
    const [first] = invoices;
    if (!first || hasCurrentPrice(option, first) || invoices.some(isSettled)) return invoices;
    return this.invoices.transferInvoicesProduct({
      stripeInvoiceId: first.stripeInvoiceId,
      stripeInvoiceProductId: option.currentStripeInvoiceProductId,
      targetUserAccountId: first.userAccountId,
      notifyUser,
      before: displayedAmounts(first),
    });
  }

  private createInvoices(
    { currentStripeInvoiceProductId: stripeInvoiceProductId }: MembershipOption,
    userAccountId: number,
    sendNotification: boolean,
  ): Promise<Invoice[] | false> {
    return this.invoices.createInvoices({
      targetUserAccountId: userAccountId,
      eventFixtureId: -1,
      description: '',
      paymentDueDate: -1,
      sendNotification,
      invoiceItems: [{ stripeInvoiceProductId, userAccountId, notes: '' }],
    });
  }

  private async requestInvoices(
    option: MembershipOption,
    userAccountId: number,
    clubSeasonId: number,
    notifyUser: boolean,
    asksForRest = false,
  ): Promise<Invoice[] | false> {
    const { currentStripeInvoiceProductId, stripeProductTypeId } = option;
    if (stripeProductTypeId !== ProductType.Membership)
      return this.createInvoices(option, userAccountId, notifyUser);
    const answer = await this.invoices.confirmMembership({
      confirmMembershipJson: [{ userAccountId, stripeInvoiceProductId: currentStripeInvoiceProductId }],
      notifyUser,
      clubSeasonId,
      asksForRest,
    });
    return answer && (answer[userAccountId] ?? false);
  }

  private confirmationQuestion(option: MembershipOption, people: readonly Person[]): Markup {
    const isPass = option.stripeProductTypeId === ProductType.Pass;
    const productTypeName = this.language.text(`payments.memberships.${isPass ? 'pass' : 'membership'}`);
    const text = (key: string, values: object) =>
      this.language.text(`payments.memberships.${key}`, {
        productTitle: optionTitle(option),
        productTypeName,
        price: this.formattedPrice(option),
        ...values,
      });
    // The names are inserted afterwards, because they contain markup and the rest is escaped.
    const [before = '', after = ''] = text(people.length > 1 ? 'multiSetSentence' : 'setSentence', {
      [people.length > 1 ? 'memberList' : 'fullName']: NAMES_PLACEHOLDER,
    }).split(NAMES_PLACEHOLDER);
    return markup`${before}${this.memberNames(people)}${after}${this.instalmentsText(option)}`;
  }

  private memberNames(people: readonly Person[]): Markup {
    if (people.length > MAX_LISTED_NAMES) {
      // The selection may include members without a team, such as volunteers.
      const teamless = people.filter(({ addressLabels }) => !addressLabels?.some(isLive)).length;
      return markup`${this.language.text('payments.memberships.members', { count: people.length, teamless })}`;
    }
    const and = ` ${this.language.text('payments.memberships.and')} `;
    return people.reduce(
      (list, person, at) =>
        markup`${list}${at ? (at === people.length - 1 ? and : ', ') : ''}<strong>${fullName(person)}</strong>`,
      markup``,
    );
  }

  private instalmentsText(option: MembershipOption): string {
    const { instalmentCount: count, instalmentPeriod: period, instalmentPeriodType: unit } = option;
    if (count < 2) return '';

    const days = option.displayOptions?.fixedInstalmentDates ?? [];
    const dates = days.map((day) => this.dates.toFormat(day, 'd MMM yyyy')).join(', ');
    const values = { total: this.formattedPrice(option), count, period, unit, dates };
    return ` ${this.language.text(`payments.memberships.${dates ? 'planOnDates' : 'plan'}`, values)}`;
  }

  private formattedPrice(option: MembershipOption): string {
    return this.money.format(planTotal(option), this.clubs.getCurrentClub().currency);
  }
}

/** A member with their existing invoices. */
interface MemberInvoices {
  person: Person;
  invoices: Invoice[];
}

const isOtherMembershipDue = ({ title }: MembershipOption, [first]: Invoice[]) =>
  !!first && !isSettled(first) && first.invoiceProducts.every((line) => line.title !== title);

const isSettled = (invoice: Invoice) => invoice.paidTimestamp > -1 || hasBankPayment(invoice);

const instalmentCount = ([first]: readonly Invoice[]) => first?.invoiceProducts[0]?.instalmentCount ?? 1;

/** Whether some instalments were paid and the club has cancelled the others. */
const hasCancelledInstalments = (plan: readonly Invoice[]) =>
  plan.every(isSettled) && plan.length < instalmentCount(plan);

/** Whether the invoice has the current price of the option, because the club may have changed it. */
const hasCurrentPrice = (option: MembershipOption, { stripeInvoiceItems }: Invoice) =>
  stripeInvoiceItems.every(
    ({ stripeInvoiceProduct: { stripeInvoiceProductId: id } }) => id === option.currentStripeInvoiceProductId,
  );

const isForOtherProduct = ({ stripeProductId }: MembershipOption, { stripeInvoiceItems }: Invoice) =>
  stripeInvoiceItems.every(
    ({ stripeInvoiceProduct }) => stripeInvoiceProduct?.stripeProductId !== stripeProductId,
  );

/** The name of the member's current concession, if they would now get the same membership at the full price. */
function keptConcession({ concession, title }: MembershipOption, [first]: Invoice[]): string | undefined {
  const line = first?.invoiceProducts[0];
  if (concession || line?.title !== title || !line.concession) return undefined;
  return line.displayName || line.concession.concessionType;
}

/** The key of the text: paid, or still being processed by the bank. */
const paymentTextKey = ([first]: Invoice[]) => (first && first.paidTimestamp > -1 ? 'hasPaid' : 'isPaying');

const hasPaymentFailed = (invoice: Invoice) => paymentStatusKey(invoice) === 'payments.status.FAILED';

/** Whether the member had paid before. A free membership counts as paid at once, so it must be another one. */
const hasAlreadyPaid = (option: MembershipOption, [first]: Invoice[]) =>
  !!first && isSettled(first) && (amountDue(first) > 0 || isForOtherProduct(option, first));

const NAMES_PLACEHOLDER = '\u0001';

/** The name of the membership, with the concession if there is one. */
function optionTitle({ title, displayName, concession }: MembershipOption): string {
  const option = concession && (displayName || concession.concessionType);
  return option ? `${title}, ${option}` : title;
}
