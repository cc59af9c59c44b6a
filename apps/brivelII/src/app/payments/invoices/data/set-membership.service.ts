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
import { statusKey } from './invoice-state';
import type { MembershipOption } from './membership-options';
import { PayersToldService } from './payers-told.service';

/** More names than this are only counted. */
const MOST_NAMES = 7;
const PAUSE = 300;

type Person = Pick<Contact, 'userAccountId' | 'firstName' | 'lastName'> &
  Partial<Pick<Contact, 'addressLabels'>>;

/** Gives members a membership or a pass, for which they then pay. */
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
  private readonly told = inject(PayersToldService);

  /** Whether they are to hear of it. Undefined when the person turned back. */
  async ask(option: MembershipOption, people: readonly Person[]): Promise<{ notify: boolean } | undefined> {
    if (!(await this.alerts.confirm(undefined, this.sentence(option, people), 'Ok'))) return undefined;
    return this.told.ask(people);
  }

  /**
   * One member. What they were asked for already, and haven't paid, becomes the new membership. False when that
   * wasn't possible, which the person was told.
   */
  async setFor(
    option: MembershipOption,
    person: Person,
    { clubSeasonId, notify, invoices = [] }: { clubSeasonId: number; notify: boolean; invoices?: Invoice[] },
  ): Promise<Invoice[] | false> {
    const open = invoices.filter(({ paidTimestamp }) => paidTimestamp === -1);
    if (!open.length) {
      // Somebody else may have given them another one since the list was read.
      const made = await this.give(option, person, clubSeasonId, notify);
      if (!made || !hadPaid(option, made)) return made;
      return (await this.askAsWell(option, person, made, notify)) || made;
    }
    if (open.some((invoice) => invoice.goCardlessStatus && !isFailed(invoice))) {
      await this.alerts.tell('payments.memberships.processing', 'payments.memberships.processingText');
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

    await this.alerts.tell(undefined, 'payments.memberships.conflict');
    return false;
  }

  /**
   * Many, one after another. Answers with the new invoices of those for whom that worked. `shown` are the invoices that the
   * person has seen in the list: any other membership is replaced only when they say so.
   */
  async setForAll(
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
    const unseen: Asked[] = [];
    const say = (key: string, values: Record<string, unknown>) =>
      this.language.text(`payments.memberships.${key}`, values);
    await this.progress.each('payments.memberships.setting', people, async (person) => {
      const asked = await this.confirm(option, person.userAccountId, clubSeasonId, notify);
      const name = fullName(person);
      const rate = asked && people.length > 1 && rateOf(option, asked);
      const isUnseen = asked && isAnotherDue(option, asked) && !shown.has(asked[0]!.stripeInvoiceId);
      // Who ticks many wants to mend a price, and hardly to charge students in full.
      const invoices = asked && !rate && !isUnseen ? await this.turnInto(option, asked, notify) : asked;
      if (isUnseen) {
        unseen.push({ person, invoices: asked });
      } else if (!invoices) {
        failed.push(name);
      } else if (hadPaid(option, invoices)) {
        paid.push(invoices);
        others.push(say(paidKey(invoices), { name }));
      } else if (rate) {
        others.push(say('keepsRate', { name, rate }));
      } else {
        made.set(person.userAccountId, invoices);
      }
      if (person !== people.at(-1)) {
        await wait(PAUSE);
      }
    });
    if (unseen.length && (await this.askInstead(option, unseen))) {
      for (const { person, invoices } of unseen) {
        const changed = await this.turnInto(option, invoices, notify);
        if (changed) {
          made.set(person.userAccountId, changed);
        } else {
          failed.push(fullName(person));
        }
      }
    }
    const [person] = people;
    if (person && people.length === 1 && paid[0]) {
      const invoices = await this.askAsWell(option, person, paid[0], notify);
      if (!invoices) return made;
      made.set(person.userAccountId, invoices);
      others.length = 0;
    }
    const done = say('invoicesCreated', { count: made.size });
    if (!failed.length && !others.length) {
      void this.toasts.presentToast(done);
    } else {
      await this.alerts.tell(
        done,
        [...(failed.length ? [say('failedFor', { name: failed.join(', ') })] : []), ...others].join('\n'),
      );
    }
    return made;
  }

  /** Who has paid for a month on trial, say, becomes a full member. Nothing for who has this membership already. */
  private async askAsWell(
    option: MembershipOption,
    person: Person,
    held: Invoice[],
    notify: boolean,
  ): Promise<Invoice[] | false> {
    const name = fullName(person);
    const titles = held.flatMap(({ invoiceProducts }) => invoiceProducts.map((line) => line.title));
    if (titles.includes(option.title)) {
      const plan = held.filter(({ invoiceProducts }) => invoiceProducts[0]?.title === option.title);
      if (isCutShort(plan)) return this.askForRest(option, person, plan, notify);
      await this.alerts.tell(
        undefined,
        this.language.text(`payments.memberships.${paidKey(held)}`, { name }),
      );
      return false;
    }

    const values = { name, held: [...new Set(titles)].join(', '), title: titleOf(option) };
    const question = this.language.text('payments.memberships.asWell', values);
    if (!(await this.alerts.confirm(undefined, question, 'Ok'))) return false;

    const made = await this.charge(option, person.userAccountId, notify);
    return made && [...held, ...made];
  }

  /** Who was declined after the first instalment, and let in later, was let off the others meanwhile. */
  private async askForRest(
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
    return this.confirm(option, person.userAccountId, clubSeasonId, notify, true);
  }

  private async give(
    option: MembershipOption,
    person: Person,
    clubSeasonId: number,
    notify: boolean,
  ): Promise<Invoice[] | false> {
    const invoices = await this.confirm(option, person.userAccountId, clubSeasonId, notify);
    if (!invoices) return false;
    const isSure = !isAnotherDue(option, invoices) || (await this.askInstead(option, [{ person, invoices }]));
    return isSure && this.turnInto(option, invoices, notify);
  }

  /** A colleague may have given them another one a moment ago. */
  private askInstead(option: MembershipOption, asked: readonly Asked[]): Promise<boolean> {
    const list = asked
      .map(
        ({ person, invoices: [first] }) => `${fullName(person)}: “${first?.invoiceProducts[0]?.title ?? ''}”`,
      )
      .join('\n');
    const question = this.language.text('payments.memberships.otherAsked', { list, title: titleOf(option) });
    return this.alerts.confirm(undefined, question, 'Ok');
  }

  /** Who was asked for another membership or price before, and hasn't paid it, is asked for this one instead. */
  private async turnInto(
    option: MembershipOption,
    invoices: Invoice[],
    notifyUser: boolean,
  ): Promise<Invoice[] | false> {
    const [first] = invoices;
    if (!first || isPriced(option, first) || invoices.some(isSettled)) return invoices;
    return this.invoices.transferInvoicesProduct({
      stripeInvoiceId: first.stripeInvoiceId,
      stripeInvoiceProductId: option.currentStripeInvoiceProductId,
      targetUserAccountId: first.userAccountId,
      notifyUser,
      before: displayedAmounts(first),
    });
  }

  private charge(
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

  private async confirm(
    option: MembershipOption,
    userAccountId: number,
    clubSeasonId: number,
    notifyUser: boolean,
    asksForRest = false,
  ): Promise<Invoice[] | false> {
    const { currentStripeInvoiceProductId, stripeProductTypeId } = option;
    if (stripeProductTypeId !== ProductType.Membership) return this.charge(option, userAccountId, notifyUser);
    const answer = await this.invoices.confirmMembership({
      confirmMembershipJson: [{ userAccountId, stripeInvoiceProductId: currentStripeInvoiceProductId }],
      notifyUser,
      clubSeasonId,
      asksForRest,
    });
    return answer && (answer[userAccountId] ?? false);
  }

  private sentence(option: MembershipOption, people: readonly Person[]): Markup {
    const isPass = option.stripeProductTypeId === ProductType.Pass;
    const productTypeName = this.language.text(`payments.memberships.${isPass ? 'pass' : 'membership'}`);
    const text = (key: string, values: object) =>
      this.language.text(`payments.memberships.${key}`, {
        productTitle: titleOf(option),
        productTypeName,
        price: this.price(option),
        ...values,
      });
    // The names are emphasised, so they are put in after the rest was escaped.
    const [before = '', after = ''] = text(people.length > 1 ? 'multiSetSentence' : 'setSentence', {
      [people.length > 1 ? 'memberList' : 'fullName']: HERE,
    }).split(HERE);
    return markup`${before}${this.names(people)}${after}${this.instalments(option)}`;
  }

  private names(people: readonly Person[]): Markup {
    if (people.length > MOST_NAMES) {
      // Volunteers may be ticked with all others.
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

  private instalments(option: MembershipOption): string {
    const { instalmentCount: count, instalmentPeriod: period, instalmentPeriodType: unit } = option;
    if (count < 2) return '';

    const days = option.displayOptions?.fixedInstalmentDates ?? [];
    const dates = days.map((day) => this.dates.toFormat(day, 'd MMM yyyy')).join(', ');
    const values = { total: this.price(option), count, period, unit, dates };
    return ` ${this.language.text(`payments.memberships.${dates ? 'planOnDates' : 'plan'}`, values)}`;
  }

  private price(option: MembershipOption): string {
    return this.money.format(planTotal(option), this.clubs.getCurrentClub().currency);
  }
}

/** What somebody was asked for before. */
interface Asked {
  person: Person;
  invoices: Invoice[];
}

const isAnotherDue = ({ title }: MembershipOption, [first]: Invoice[]) =>
  !!first && !isSettled(first) && first.invoiceProducts.every((line) => line.title !== title);

const isSettled = (invoice: Invoice) => invoice.paidTimestamp > -1 || hasBankPayment(invoice);

const instalmentCount = ([first]: readonly Invoice[]) => first?.invoiceProducts[0]?.instalmentCount ?? 1;

/** Some instalments are paid, and the club took back the others. */
const isCutShort = (plan: readonly Invoice[]) => plan.every(isSettled) && plan.length < instalmentCount(plan);

/** The club may have mended the price since. */
const isPriced = (option: MembershipOption, { stripeInvoiceItems }: Invoice) =>
  stripeInvoiceItems.every(
    ({ stripeInvoiceProduct: { stripeInvoiceProductId: id } }) => id === option.currentStripeInvoiceProductId,
  );

const isAnother = ({ stripeProductId }: MembershipOption, { stripeInvoiceItems }: Invoice) =>
  stripeInvoiceItems.every(
    ({ stripeInvoiceProduct }) => stripeInvoiceProduct?.stripeProductId !== stripeProductId,
  );

/** The concession of the same membership for which somebody was asked already. */
function rateOf({ concession, title }: MembershipOption, [first]: Invoice[]): string | undefined {
  const line = first?.invoiceProducts[0];
  if (concession || line?.title !== title || !line.concession) return undefined;
  return line.displayName || line.concession.concessionType;
}

/** What a bank collects isn't there before some days have passed. */
const paidKey = ([first]: Invoice[]) => (first && first.paidTimestamp > -1 ? 'hasPaid' : 'isPaying');

const isFailed = (invoice: Invoice) => statusKey(invoice) === 'payments.status.FAILED';

/** What costs nothing counts as paid as soon as somebody has it. */
const hadPaid = (option: MembershipOption, [first]: Invoice[]) =>
  !!first && isSettled(first) && (amountDue(first) > 0 || isAnother(option, first));

const HERE = '\u0001';

/** Who pays less is told apart from who pays it all. */
function titleOf({ title, displayName, concession }: MembershipOption): string {
  const option = concession && (displayName || concession.concessionType);
  return option ? `${title}, ${option}` : title;
}
