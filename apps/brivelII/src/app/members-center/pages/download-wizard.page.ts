import { Component, computed, inject, input, resource, signal, untracked } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { needsHockeyConsent } from '@app/contacts/data/governing-bodies';
import type { TableColumns } from '@app/payments/invoices/data/centre-columns';
import type { TableMember } from '@app/payments/invoices/data/centre-member';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { invoicesByMember, memberShareOf } from '@app/payments/invoices/data/membership-rows';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { SettlementService } from '@app/payments/invoices/data/settlement.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { DownloadCVSService } from '@app/platform/data/download-cvs.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { translateSectionTitle } from '@app/registration/data/section-name';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { ProgressService } from '@app/shared/data/progress.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { hasBankPayment } from '@common/invoices';
import { isInCurrentSeason, isLive, labelsById } from '@common/members';
import { wait } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason } from '@common/wire/payments/products';
import type { RegistrationAnswer, RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import type { ReorderEndCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom } from 'rxjs';
import {
  availableTemplateFields,
  type ColumnKind,
  columnKinds,
  fieldKey,
  type OrderedField,
  paymentFields,
  profileFields,
  questionFields,
  type ReportTemplate,
} from '../data/report-columns';
import {
  invoiceValue,
  membershipData,
  type MembershipSummary,
  overdueAmount,
  printedAnswer,
  profileValue,
} from '../data/report-values';
import { signedMemberIds } from '../data/signed-forms.service';

/** The pause between requests, so that the server isn't overloaded. */
const REQUEST_PAUSE_MS = 200;
const MANY_MEMBERS = 50;

type AnswersByMember = ReadonlyMap<number, RegistrationAnswer>;

/** Creates a spreadsheet of members. The person chooses its columns and their order. */
@Component({
  selector: 'app-download-wizard',
  imports: [ionic, ModalHeadComponent, NotLoadedComponent, TranslatePipe],
  templateUrl: './download-wizard.page.html',
  styleUrl: './download-wizard.page.css',
})
export class DownloadWizardComponent extends ModalScreen<void> {
  protected readonly rights = inject(RightsService).rights;
  private readonly alerts = inject(AlertsService);
  private readonly centre = inject(PaymentCenterService);
  private readonly cps = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly dates = inject(DateTimeService);
  private readonly downloads = inject(DownloadCVSService);
  private readonly language = inject(LanguageService);
  private readonly progress = inject(ProgressService);
  private readonly registration = inject(ClubRegistrationOptionsService);
  private readonly settlement = inject(SettlementService);
  private readonly account = inject(UserAccountService);
  private readonly toasts = inject(ToastService);

  readonly viewMembers = input.required<Contact[]>();
  /** Set if the report was opened on the payments page. Each invoice then has its own line. */
  readonly viewMembershipInvoices = input<{ contact: Contact; invoices: Invoice[] }[]>();
  readonly columns = input.required<TableColumns>();
  /** All members, including those who aren't in the report. They may have signed declarations for others. */
  readonly allMembers = input.required<Contact[]>();
  readonly clubSeason = input<ClubSeason>();

  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  protected readonly user = toSignal(this.account.currentUser, { requireSync: true });
  private readonly allLabels = toSignal(inject(ContactLabelService).allContactLabels);
  private readonly labels = computed(() =>
    labelsById((this.allLabels() ?? []).filter((label) => isLive(label) && isInCurrentSeason(label))),
  );

  /**
   * The kinds of columns that the person may see. Only administrators see answers, and only people who manage payments
   * see payments. The server has the same rules.
   */
  protected readonly availableKinds = computed(() => {
    const { clubAdmin, canManagePayments, canManageSectionPayments } = this.rights();
    return columnKinds.filter((kind) => {
      if (kind === 'registrationPayee' && !this.viewMembershipInvoices()) return false;
      if (kind === 'payments') return canManagePayments || canManageSectionPayments;
      return !kind.startsWith('registration') || clubAdmin;
    });
  });
  protected readonly fieldSelect = signal<ColumnKind>('profile');
  protected readonly questionsResource = resource({
    params: shallowEqualComputed(() => {
      const { club, editedRegistrationOptions: edited } = this.club();
      return this.availableKinds().includes('registration') ? { club, edited } : undefined;
    }),
    loader: () => this.registration.getClubRegistrationOptions(untracked(this.club), true),
  });
  private readonly areQuestionsLoading = toObservable(this.questionsResource.isLoading);
  protected readonly hasFailed = computed(
    () =>
      this.fieldSelect().startsWith('registration') &&
      !this.questionsResource.isLoading() &&
      !(this.questionsResource.hasValue() && this.questionsResource.value()),
  );
  private readonly questions = computed(
    () => (this.questionsResource.hasValue() && this.questionsResource.value()) || [],
  );
  private readonly fieldsByKind = computed<Record<ColumnKind, OrderedField[] | undefined>>(() => {
    const ofQuestions = (kind: 'registration' | 'registrationPayee') =>
      this.questionsResource.isLoading() ? undefined : questionFields(this.questions(), kind);
    return {
      profile: profileFields(this.columns(), needsHockeyConsent(this.club(), this.user())).filter(
        ({ label }) => label !== 'reFormComplete' || this.rights().clubAdmin,
      ),
      registration: ofQuestions('registration'),
      registrationPayee: ofQuestions('registrationPayee'),
      payments: paymentFields(!!this.viewMembershipInvoices()),
    };
  });
  protected readonly fieldsOfSelectedKind = computed(() => this.fieldsByKind()[this.fieldSelect()]);
  protected readonly ordered = signal<OrderedField[]>([]);
  private readonly selectedFieldKeys = computed(() => new Set(this.ordered().map(fieldKey)));
  protected readonly selectAll = computed(
    () =>
      !!this.fieldsOfSelectedKind()?.length &&
      !!this.fieldsOfSelectedKind()?.every((field) => this.isSelected(field)),
  );
  protected readonly templates = computed(() => templatesOf(this.club()));

  protected readonly download = new Task(async () => {
    const answers = await this.loadAnswers();
    const signed = await this.loadSignedMemberIds();
    const money = await this.loadPayments();
    const { addressBookId, requireOptInSeasonId: seasonId = 0 } = this.club();
    const members = new Map(this.allMembers().map((member) => [member.userAccountId, member]));
    const find = (id: number) => members.get(id);
    const day = (time: number, format: string) => (time > 0 ? this.dates.toFormat(time, format) : '');
    const say = (key: string) => this.language.text(key);
    const yesOrNo = (is: boolean) => say(is ? 'Yes' : 'No');
    const tools = { addressBookId, find, day, say, yesOrNo, seasonId, signed, labels: this.labels() };
    const questions = new Map(this.questions().map((one) => [one.registrationOptionId, one]));

    const cell = (field: OrderedField, contact: TableMember, invoice?: Invoice) => {
      const key = field.data?.label ?? field.label;
      if (field.type === 'profile') return profileValue(key, contact, tools);
      if (field.type === 'payments') {
        return this.viewMembershipInvoices()
          ? invoiceValue(key, invoice, tools)
          : (money(key, contact.userAccountId) ?? '');
      }

      const id = field.data?.registrationOptionId ?? 0;
      const by = field.type === 'registration' ? contact : find(invoice?.userAccountId ?? 0);
      const question = questions.get(id);
      return question && by ? printedAnswer(question, answers.get(id)?.get(by.userAccountId), by, tools) : '';
    };
    // If a column couldn't be loaded, its heading says so. An empty column of allergies could be misunderstood.
    const heading = (field: OrderedField) => {
      const { registrationOptionId: id = 0, label = '' } = field.data ?? {};
      const isMissing = {
        profile: () => field.label === 'reFormComplete' && !signed,
        registration: () => questions.has(id) && !answers.has(id),
        registrationPayee: () => questions.has(id) && !answers.has(id),
        payments: () => !this.viewMembershipInvoices() && money(label, 0) === undefined,
      }[field.type]();
      const name = this.fieldName(field);
      return isMissing ? `${name} (${this.language.text('downloadWizard.notLoaded')})` : name;
    };
    const rows = this.createReportLines().map(({ contact, invoice }) => {
      // This is calculated only once for each line, because it is slow in a large club.
      const known = this.centre.calcFields(contact, { addressBookId }, members);
      return this.ordered().map((field) => cell(field, known, invoice));
    });
    await this.downloads.makeCVS(this.ordered().map(heading), rows, 'members_report');
  });

  protected fieldName({ type, label, data }: OrderedField): string {
    if (type === 'profile') return this.language.text(`manageClub.membersCenter.columnHeading.${label}`);
    if (type === 'payments') return this.language.text(`downloadWizard.payments.${data?.label ?? label}`);
    return label;
  }

  protected questionSectionName({ data }: OrderedField): string {
    const id = data?.registrationOptionId;
    const tag = this.questions().find(({ registrationOptionId }) => registrationOptionId === id)?.tag;
    return tag ? translateSectionTitle(tag, this.language) : '';
  }

  protected keyOf(field: OrderedField): string {
    return fieldKey(field);
  }

  protected isSelected(field: OrderedField): boolean {
    return this.selectedFieldKeys().has(fieldKey(field));
  }

  protected checkOrdered(field: OrderedField): void {
    if (this.isSelected(field)) {
      this.pluckOrdered(field);
    } else {
      this.ordered.update((fields) => [...fields, field]);
    }
  }

  protected pluckOrdered(field: OrderedField): void {
    this.ordered.update((fields) => fields.filter((one) => fieldKey(one) !== fieldKey(field)));
  }

  protected toggleSelectAll(): void {
    const kind = this.fieldSelect();
    const fields = this.fieldsOfSelectedKind() ?? [];
    if (this.selectAll()) {
      this.ordered.update((all) => all.filter(({ type }) => type !== kind));
    } else {
      this.ordered.update((all) => [...all, ...fields.filter((field) => !this.isSelected(field))]);
    }
  }

  protected reorderFields({ detail }: ReorderEndCustomEvent): void {
    this.ordered.set(detail.complete([...this.ordered()]));
  }

  protected async loadTemplate(): Promise<void> {
    const [known] = await Promise.all([
      this.account.getLatestDravoVoucher(this.club().club),
      firstValueFrom(this.areQuestionsLoading.pipe(filter((isAsking) => !isAsking))),
    ]);
    const latest = known || this.club();
    const templates = templatesOf(latest);
    const template = await this.alerts.choose(
      'downloadWizard.loadTemplate',
      'downloadWizard.selectTemplate',
      templates.map((value) => ({ label: value.title, value })),
      'downloadWizard.continue',
    );
    if (!template) return;

    const offered = this.availableKinds().flatMap((kind) => this.fieldsByKind()[kind] ?? []);
    this.ordered.set(availableTemplateFields(template, offered));
  }

  /**
   * Saves the selected columns as a template for the club. If the name already exists, it asks before replacing that
   * template.
   */
  protected readonly saveTemplate = new Task(async () => {
    const field = { placeholder: 'downloadWizard.templateName' };
    const title = await this.alerts.prompt(
      'downloadWizard.saveTemplate',
      'downloadWizard.saveText',
      field,
      'Save',
    );
    if (!title) return;

    const { club } = this.club();
    const latest = (await this.account.getLatestDravoVoucher(club)) || this.club();
    const isThere = templatesOf(latest).some((template) => template.title === title);
    const question = this.language.text('downloadWizard.replace', { title });
    if (isThere && !(await this.alerts.confirm('downloadWizard.saveTemplate', question, 'Save'))) return;

    const saved = await this.account.editClub(club, ({ clientSettings = {} }) => {
      const known = templatesOf({ clientSettings });
      const reportTemplates = [
        ...known.filter((template) => template.title !== title),
        { title, orderedFields: this.ordered() },
      ];
      return { clientSettings: { ...clientSettings, reportTemplates } };
    });
    // If saving has failed, the person has already seen the error.
    if (saved) {
      await this.toasts.presentToast('downloadWizard.saved');
    }
  });

  /** The translation key of the group of members who are asked this question. */
  protected questionAgeGroupKey({ data }: OrderedField): string {
    const id = data?.registrationOptionId;
    const { clubOption } =
      this.questions().find(({ registrationOptionId }) => registrationOptionId === id) ?? {};
    return clubOption ? `downloadWizard.ageGroups.${clubOption.ageGroup}` : '';
  }

  /**
   * The lines of the report: one for each member, or one for each invoice if the columns need them. A shared invoice is
   * divided among the members.
   */
  private createReportLines(): { contact: Contact; invoice?: Invoice }[] {
    const rows = this.viewMembershipInvoices();
    const tellsInvoices = this.ordered().some(
      ({ type }) => type === 'payments' || type === 'registrationPayee',
    );
    if (!rows || !tellsInvoices) return this.viewMembers().map((contact) => ({ contact }));
    return rows.flatMap(({ contact, invoices }) =>
      invoices.length
        ? invoices.map((invoice) => ({ contact, invoice: memberShareOf(invoice, contact.userAccountId) }))
        : [{ contact }],
    );
  }

  private async loadAnswers(): Promise<Map<number, AnswersByMember>> {
    const ids = new Set(
      this.ordered().flatMap(({ type, data }) =>
        type.startsWith('registration') ? (data?.registrationOptionId ?? []) : [],
      ),
    );
    const questions = this.questions().filter(({ registrationOptionId: id }) => ids.has(id));
    const answers = new Map<number, AnswersByMember>();
    await this.progress.runWithProgress('downloadWizard.registrationData', questions, async (question) => {
      const found = await this.loadAnswersTo(question);
      if (found) {
        answers.set(question.registrationOptionId, found);
      }
      await wait(REQUEST_PAUSE_MS);
    });
    return answers;
  }

  private async loadAnswersTo({
    clubOption,
    type,
  }: RegistrationOption): Promise<AnswersByMember | undefined> {
    const id = clubOption?.clubRegistrationOptionId;
    const answer = id && (await this.registration.clubRegistrationOptionAnswers(id, type));
    if (!answer) return undefined;
    // If there are several answers, the first one counts. So the list is reversed, because a map keeps the last one.
    const values = answer.registrationOptionValues.map((one): [number, RegistrationAnswer] => [
      one.userAccountId,
      one,
    ]);
    return new Map(values.reverse());
  }

  /** The ids of members who have completed the form, which means that they have signed a declaration. */
  private async loadSignedMemberIds(): Promise<Set<number> | undefined> {
    if (!this.ordered().some(({ label }) => label === 'reFormComplete')) return undefined;
    const answer = await this.registration.clubRegistrationOptionAnswers(-1, 'DECLARATION');
    if (answer) return signedMemberIds(answer.registrationOptionValues ?? []);
    void this.toasts.presentToast('downloadWizard.skipped');
    return undefined;
  }

  private async loadPayments(): Promise<(key: string, userAccountId: number) => string | undefined> {
    const keys = this.ordered().flatMap(({ type, data }) => (type === 'payments' ? (data?.label ?? []) : []));
    const memberships = new Map<number, MembershipSummary>();
    const late = new Map<number, number>();
    /**
     * Whether each kind of payment was loaded. Otherwise the column stays empty, so that nobody thinks that there is
     * nothing to pay.
     */
    const isKnown = { memInvoice: false, outstandingPayments: false };
    const kinds = [
      ...(keys.some((key) => key.startsWith('memInvoice')) ? (['memInvoice'] as const) : []),
      ...(keys.includes('outstandingPayments') ? (['outstandingPayments'] as const) : []),
    ];
    const ids = this.viewMembers().map(({ userAccountId }) => userAccountId);
    if (kinds.length && ids.length > MANY_MEMBERS) {
      void this.toasts.presentToast(this.language.text('downloadWizard.many', { count: ids.length }));
    }
    await this.progress.runWithProgress('downloadWizard.paymentData', kinds, async (kind) => {
      const found =
        kind === 'memInvoice' ? await this.loadMembershipInvoices() : await this.loadUnpaidInvoices(ids);
      if (!found) return;

      isKnown[kind] = true;
      const byMember = invoicesByMember(found);
      for (const [id, all] of byMember) {
        // If a family has a shared invoice, each member gets only their own part.
        const invoices = all.map((invoice) => memberShareOf(invoice, id));
        if (kind === 'outstandingPayments') {
          late.set(id, overdueAmount(invoices));
        } else {
          memberships.set(
            id,
            membershipData(invoices, (time, format) => this.dates.toFormat(time, format)),
          );
        }
      }
      await wait(REQUEST_PAUSE_MS);
    });
    return (key, id) => {
      if (!isKnown[key === 'outstandingPayments' ? key : 'memInvoice']) return undefined;
      if (key === 'outstandingPayments') return (late.get(id) ?? 0).toFixed(2);
      const { requested = '', amountPaid = 0, amountDue = 0 } = memberships.get(id) ?? {};
      if (key === 'memInvoiceIssued') return requested;
      return (key === 'memInvoicePaidAmount' ? amountPaid : amountDue).toFixed(2);
    };
  }

  /**
   * The unpaid invoices of these members. Payments that are in progress or will be taken automatically aren't included.
   */
  private async loadUnpaidInvoices(ids: number[]): Promise<Invoice[] | false> {
    const club = this.club();
    const due = await this.invoices.getPaymentsDue(ids);
    if (!due) return false;
    await this.settlement.loadAutoPayData(club, due);
    return due.filter((one) => !hasBankPayment(one) && !this.settlement.isAutoPayable(one, club));
  }

  private async loadMembershipInvoices(): Promise<Invoice[] | false> {
    const season = this.clubSeason() ?? (await this.cps.getCurrentClubSeason());
    const clubSeasonId = season ? season.clubSeasonId : -1;
    return this.invoices.getMembershipInvoiceReport({ clubSeasonId, invoiceSearchField: 'created' }, true);
  }
}

const templatesOf = ({ clientSettings }: Pick<ClubRecord, 'clientSettings'>) =>
  (clientSettings?.['reportTemplates'] as ReportTemplate[] | undefined) ?? [];
