/*
 * Lets a person choose and order columns, then turns members or their invoices into headings and
 * rows for a spreadsheet. The chosen columns are the shared state: selecting, reordering and
 * loading a template change them, and both the loaders and the cell builders read them. A download
 * loads answers, then signatures, then payments, requests only what the chosen columns need, and
 * collects the results in one object. A load that fails is kept as missing data and not as an
 * empty result, so that the heading of its column can say so.
 */
import { Component, computed, inject, input, resource, signal, untracked } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { needsHockeyConsent } from '@app/contacts/data/governing-bodies';
import type { TableColumns } from '@app/payments/invoices/data/centre-columns';
import type { TableMember } from '@app/payments/invoices/data/centre-member';
import { MembershipInvoicesService } from '@app/payments/invoices/data/membership-invoices.service';
import { invoicesByMember, memberShareOf } from '@app/payments/invoices/data/membership-rows';
import { PayerInvoicesService } from '@app/payments/invoices/data/payer-invoices.service';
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
import { ALL_QUESTIONS, signedMemberIds } from '@app/registration/data/signed-forms.service';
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
  type AnswerFormatters,
  invoiceValue,
  membershipData,
  type MembershipSummary,
  overdueAmount,
  printedAnswer,
  type ProfileFormatters,
  profileValue,
} from '../data/report-values';

/** The pause between requests, so that the server isn't overloaded. */
const REQUEST_PAUSE_MS = 200;
/**
 * The notice about a large report appears only above this count, so exactly 50 members don't
 * trigger it.
 */
const MANY_MEMBERS = 50;

/**
 * Keyed by the member's `userAccountId`. Members without an answer have no entry.
 */
type AnswersByMember = ReadonlyMap<number, RegistrationAnswer>;

/** The payments of each member, by the member's id. What couldn't be loaded is missing. */
interface PaymentData {
  /**
   * Undefined if no chosen column needs it or if the request failed. In a loaded map, a member
   * without an entry simply has no membership invoices.
   */
  memberships?: Map<number, MembershipSummary> | undefined;
  /**
   * In a loaded map, a member without an entry has nothing overdue and gets 0.00. An undefined map
   * gives an empty cell instead.
   */
  overdueAmounts?: Map<number, number> | undefined;
}

/** Everything that was loaded for the report. */
interface ReportData {
  /** The answers to each question, by its id. Questions whose answers couldn't be loaded are missing. */
  answers: ReadonlyMap<number, AnswersByMember>;
  /**
   * Undefined if no chosen column needs it or if loading failed. `isDataMissing` looks at it only
   * for the `reFormComplete` column, so the first case doesn't mark any heading.
   */
  signed: ReadonlySet<number> | undefined;
  payments: PaymentData;
  formatters: AnswerFormatters & ProfileFormatters;
}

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
  private readonly products = inject(ClubProductsService);
  private readonly membershipInvoices = inject(MembershipInvoicesService);
  private readonly payerInvoices = inject(PayerInvoicesService);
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
    // For example, a club administrator without payment rights who opens the report without
    // invoices gets `profile` and `registration`. Someone with only `canManageSectionPayments`
    // gets `profile` and `payments`.
    const { clubAdmin, canManagePayments, canManageSectionPayments } = this.rights();
    return columnKinds.filter((kind) => {
      // The payer's answers need an invoice that tells who the payer is. An empty list of invoices
      // still counts as given, because only undefined fails this check.
      if (kind === 'registrationPayee' && !this.viewMembershipInvoices()) return false;
      if (kind === 'payments') return canManagePayments || canManageSectionPayments;
      return !kind.startsWith('registration') || clubAdmin;
    });
  });
  protected readonly fieldSelect = signal<ColumnKind>('profile');
  /**
   * Undefined params keep the resource idle, so people who may not see answers don't cause a
   * request.
   */
  protected readonly questionsResource = resource({
    params: shallowEqualComputed(() => {
      // Only these two values are passed on, so that a change to another part of the club record
      // needn't load the questions again.
      const { club, editedRegistrationOptions: edited } = this.club();
      return this.availableKinds().includes('registration') ? { club, edited } : undefined;
    }),
    // The loader needs the whole club record, but the params above decide when it runs.
    loader: () => this.registration.reloadClubRegistrationOptions(untracked(this.club)),
  });
  /**
   * `loadTemplate` has to wait for the loading to end, which an observable makes possible.
   * `toObservable` needs an injection context, so it is called here and not in that method.
   */
  private readonly areQuestionsLoading = toObservable(this.questionsResource.isLoading);
  protected readonly hasFailed = computed(() => {
    const showsQuestions = this.fieldSelect().startsWith('registration');
    // `hasValue()` has to come first, because reading `value()` throws if the resource is in an
    // error state.
    const isLoaded = this.questionsResource.hasValue() && !!this.questionsResource.value();
    return showsQuestions && !this.questionsResource.isLoading() && !isLoaded;
  });
  /**
   * An empty list while loading, after a failure and for people who may not see questions, so that
   * the code below needs no checks for these cases.
   */
  private readonly questions = computed<RegistrationOption[]>(() => {
    const questions = this.questionsResource.hasValue() ? this.questionsResource.value() : undefined;
    return questions || [];
  });
  private readonly questionsById = computed(
    () => new Map(this.questions().map((question) => [question.registrationOptionId, question])),
  );
  /** All columns that the person can choose. Those for answers are undefined until the questions are loaded. */
  private readonly fieldsByKind = computed<Record<ColumnKind, OrderedField[] | undefined>>(() => {
    const asksHockeyConsent = needsHockeyConsent(this.club(), this.user());
    // `reFormComplete` is listed as a profile column, but its value comes from signed
    // declarations. It therefore needs the same right as the answers.
    const mayShow = ({ label }: OrderedField) => label !== 'reFormComplete' || this.rights().clubAdmin;
    // Undefined means still loading, while an empty list means that there are no questions to
    // show. After a failure the list is empty too, and `hasFailed` tells the two apart.
    const createQuestionFields = (kind: 'registration' | 'registrationPayee') =>
      this.questionsResource.isLoading() ? undefined : questionFields(this.questions(), kind);
    return {
      profile: profileFields(this.columns(), asksHockeyConsent).filter(mayShow),
      registration: createQuestionFields('registration'),
      registrationPayee: createQuestionFields('registrationPayee'),
      payments: paymentFields(!!this.viewMembershipInvoices()),
    };
  });
  protected readonly fieldsOfSelectedKind = computed(() => this.fieldsByKind()[this.fieldSelect()]);
  /**
   * The chosen columns, in the order in which they appear in the spreadsheet. The array is
   * replaced and not changed in place, because a signal notifies its readers only when it gets a
   * new value.
   */
  protected readonly ordered = signal<OrderedField[]>([]);
  /**
   * Columns are compared by key and not by object, so a column stays selected even if
   * `fieldsByKind` is computed again and returns another object for it.
   */
  private readonly selectedFieldKeys = computed(() => new Set(this.ordered().map(fieldKey)));
  /** Whether all columns of the current kind are selected. */
  protected readonly selectAll = computed(() => {
    // `every` is true for an empty list. Without the check of the length, a kind whose questions
    // are still loading would count as fully selected.
    const fields = this.fieldsOfSelectedKind() ?? [];
    return fields.length > 0 && fields.every((field) => this.isSelected(field));
  });
  protected readonly templates = computed(() => templatesOf(this.club()));

  /**
   * The loads run one after another, in keeping with the pause between requests. Headings and
   * cells are both made by going through `ordered`, which keeps each value under its own heading.
   */
  protected readonly download = new Task(async () => {
    const answers = await this.loadAnswers();
    const signed = await this.loadSignedMemberIds();
    const payments = await this.loadPayments();
    const { addressBookId } = this.club();
    // Contains all members and not only those in the report, because the payer of an invoice may
    // be someone outside it.
    const membersById = new Map(this.allMembers().map((member) => [member.userAccountId, member]));
    const formatters = this.createFormatters(membersById, signed);
    const data: ReportData = { answers, signed, payments, formatters };
    const headings = this.ordered().map((field) => this.createHeading(field, data));
    const rows = this.createReportLines().map(({ contact, invoice }) => {
      // This is calculated only once for each line, because it is slow in a large club.
      const member = this.centre.calcFields(contact, { addressBookId }, membersById);
      return this.ordered().map((field) => this.createCell(field, member, invoice, data));
    });
    await this.downloads.makeCVS(headings, rows, 'members_report');
  });

  /**
   * Gives the value functions what they need from the club, the translations and the date service,
   * so that they don't depend on this component.
   */
  private createFormatters(
    membersById: ReadonlyMap<number, Contact>,
    signed: ReadonlySet<number> | undefined,
  ): AnswerFormatters & ProfileFormatters {
    const { addressBookId, requireOptInSeasonId = 0 } = this.club();
    return {
      addressBookId,
      seasonId: requireOptInSeasonId,
      labels: this.labels(),
      signedMemberIds: signed,
      findMember: (userAccountId) => membersById.get(userAccountId),
      // A time of 0 or less counts as no date and gives an empty text.
      formatDay: (time, format) => (time > 0 ? this.dates.toFormat(time, format) : ''),
      translate: (key) => this.language.text(key),
      formatYesOrNo: (isYes) => this.language.text(isYes ? 'Yes' : 'No'),
    };
  }

  /** The name of a column. If its data couldn't be loaded, the heading says so. */
  private createHeading(field: OrderedField, data: ReportData): string {
    const name = this.fieldName(field);
    if (!this.isDataMissing(field, data)) return name;
    // An empty column of allergies could be misunderstood.
    return `${name} (${this.language.text('downloadWizard.notLoaded')})`;
  }

  /**
   * Whether data that this column depends on is missing. Apart from `reFormComplete`, profile
   * columns use the member records that were passed in, so they don't count as missing.
   */
  private isDataMissing(field: OrderedField, { answers, signed, payments }: ReportData): boolean {
    switch (field.type) {
      case 'profile':
        return field.label === 'reFormComplete' && !signed;
      case 'payments': {
        // If invoices were passed in, the payment cells are read from them. Nothing had to be
        // loaded, so nothing can be missing.
        const hasInvoices = !!this.viewMembershipInvoices();
        return !hasInvoices && !isPaymentLoaded(field.data?.label, payments);
      }
      default: {
        // Answers are requested only for questions in the list, so a column whose question isn't
        // there is left unmarked. A known question without an entry in `answers` gave no data.
        const questionId = field.data?.registrationOptionId ?? 0;
        return this.questionsById().has(questionId) && !answers.has(questionId);
      }
    }
  }

  /**
   * Takes the value from the source that fits the type of the column. `member` has the calculated
   * table fields, and `invoice` is undefined on lines that don't stand for an invoice.
   */
  private createCell(
    field: OrderedField,
    member: TableMember,
    invoice: Invoice | undefined,
    data: ReportData,
  ): string | number {
    const key = field.data?.label ?? field.label;
    switch (field.type) {
      case 'profile':
        return profileValue(key, member, data.formatters);
      case 'payments': {
        const hasInvoices = !!this.viewMembershipInvoices();
        // With invoices, the line stands for one invoice and shows the values of that invoice.
        // Otherwise it stands for a member, and the value comes from the payments that were loaded
        // for them.
        if (hasInvoices) return invoiceValue(key, invoice, data.formatters);
        return formatPayment(key, member.userAccountId, data.payments);
      }
      case 'registration':
        return this.createAnswerCell(field, member, data);
      case 'registrationPayee': {
        // Without an invoice the id falls back to 0. If no payer is found, for this reason or
        // because they aren't among all members, the cell stays empty.
        const payer = data.formatters.findMember(invoice?.userAccountId ?? 0);
        return payer ? this.createAnswerCell(field, payer, data) : '';
      }
    }
  }

  /**
   * Serves both the member's own answers and those of the payer, which differ only in the person
   * passed in. A missing answer is still handed to `printedAnswer`, which decides what to print.
   */
  private createAnswerCell(field: OrderedField, member: Contact, data: ReportData): string {
    const questionId = field.data?.registrationOptionId ?? 0;
    const question = this.questionsById().get(questionId);
    if (!question) return '';

    const answer = data.answers.get(questionId)?.get(member.userAccountId);
    return printedAnswer(question, answer, member, data.formatters);
  }

  /**
   * Profile and payment columns are looked up as translations, for example
   * `downloadWizard.payments.outstandingPayments`. The label of a question is shown as it is.
   */
  protected fieldName({ type, label, data }: OrderedField): string {
    if (type === 'profile') return this.language.text(`manageClub.membersCenter.columnHeading.${label}`);
    if (type === 'payments') return this.language.text(`downloadWizard.payments.${data?.label ?? label}`);
    return label;
  }

  protected questionSectionName({ data }: OrderedField): string {
    const question = this.questionsById().get(data?.registrationOptionId ?? 0);
    return question?.tag ? translateSectionTitle(question.tag, this.language) : '';
  }

  /**
   * Templates can only use members of the component and not imported functions, so the key is
   * passed on here.
   */
  protected keyOf(field: OrderedField): string {
    return fieldKey(field);
  }

  protected isSelected(field: OrderedField): boolean {
    return this.selectedFieldKeys().has(fieldKey(field));
  }

  /** Adds a column to the report, or removes it. */
  protected checkOrdered(field: OrderedField): void {
    if (this.isSelected(field)) {
      this.pluckOrdered(field);
    } else {
      // New columns go to the end, so the report follows the order of choosing until the person
      // changes it.
      this.ordered.update((selectedFields) => [...selectedFields, field]);
    }
  }

  /** Removes a column from the report. */
  protected pluckOrdered(removedField: OrderedField): void {
    const removedKey = fieldKey(removedField);
    this.ordered.update((selectedFields) => selectedFields.filter((field) => fieldKey(field) !== removedKey));
  }

  /**
   * Works only on the kind that is shown. Suppose that the kind has the columns A, B and C, and
   * that B and a payment column P are chosen. The first call gives B, P, A, C, and the second
   * removes the whole kind and leaves P.
   */
  protected toggleSelectAll(): void {
    if (this.selectAll()) {
      const kind = this.fieldSelect();
      this.ordered.update((selectedFields) => selectedFields.filter(({ type }) => type !== kind));
    } else {
      const fields = this.fieldsOfSelectedKind() ?? [];
      // Adding only what is missing avoids duplicate columns and leaves the chosen ones in their
      // place.
      const missingFields = fields.filter((field) => !this.isSelected(field));
      this.ordered.update((selectedFields) => [...selectedFields, ...missingFields]);
    }
  }

  protected reorderFields({ detail }: ReorderEndCustomEvent): void {
    // Ionic expects `complete` to be called after each drag, as this ends the gesture. It moves
    // items within the array it is given, so it gets a copy and the signal's own array stays
    // untouched.
    this.ordered.set(detail.complete([...this.ordered()]));
  }

  /** Asks for a template of the club, and selects its columns. */
  protected async loadTemplate(): Promise<void> {
    // Emits once the questions are no longer loading, whether they arrived or not. Before that,
    // `fieldsByKind` has no question columns, and those of a template couldn't be matched.
    const questionsLoaded = this.areQuestionsLoading.pipe(filter((areLoading) => !areLoading));
    const [latestClub] = await Promise.all([
      this.account.getLatestDravoVoucher(this.club().club),
      firstValueFrom(questionsLoaded),
    ]);
    // If the latest record couldn't be loaded, the templates of the record at hand are offered
    // instead.
    const templates = templatesOf(latestClub || this.club());
    const template = await this.alerts.choose(
      'downloadWizard.loadTemplate',
      'downloadWizard.selectTemplate',
      templates.map((value) => ({ label: value.title, value })),
      'downloadWizard.continue',
    );
    // The selection hasn't been touched yet, so cancelling leaves it as it was.
    if (!template) return;

    // A template may have been saved by someone with other rights, so only columns of the kinds
    // that this person may see are passed on.
    const availableFields = this.availableKinds().flatMap((kind) => this.fieldsByKind()[kind] ?? []);
    // The template replaces the current selection and isn't added to it.
    this.ordered.set(availableTemplateFields(template, availableFields));
  }

  /**
   * Saves the selected columns as a template for the club. If the name already exists, it asks before replacing that
   * template.
   */
  protected readonly saveTemplate = new Task(async () => {
    const title = await this.alerts.prompt(
      'downloadWizard.saveTemplate',
      'downloadWizard.saveText',
      { placeholder: 'downloadWizard.templateName' },
      'Save',
    );
    // An empty name is treated like cancelling.
    if (!title) return;

    const { club } = this.club();
    // Someone else may have saved a template with this name since the club was loaded, so the name
    // is checked against the latest record.
    const latestClub = await this.account.getLatestDravoVoucher(club);
    const templates = templatesOf(latestClub || this.club());
    const isTitleUsed = templates.some((template) => template.title === title);
    if (isTitleUsed) {
      const question = this.language.text('downloadWizard.replace', { title });
      const isSure = await this.alerts.confirm('downloadWizard.saveTemplate', question, 'Save');
      if (!isSure) return;
    }

    const savedClub = await this.account.editClub(club, ({ clientSettings = {} }) => {
      // Starts from the settings that the callback receives and not from the templates read above,
      // because the confirmation may have taken a while. A replaced template moves to the end:
      // with A and B saved, saving A again gives B, A.
      const otherTemplates = templatesOf({ clientSettings }).filter((template) => template.title !== title);
      const reportTemplates = [...otherTemplates, { title, orderedFields: this.ordered() }];
      // Templates are just one of the client settings, so the others are copied along to keep
      // them.
      return { clientSettings: { ...clientSettings, reportTemplates } };
    });
    // If saving has failed, the person has already seen the error.
    if (savedClub) {
      await this.toasts.presentToast('downloadWizard.saved');
    }
  });

  /** The translation key of the group of members who are asked this question. */
  protected questionAgeGroupKey({ data }: OrderedField): string {
    const question = this.questionsById().get(data?.registrationOptionId ?? 0);
    const ageGroup = question?.clubOption?.ageGroup;
    return ageGroup ? `downloadWizard.ageGroups.${ageGroup}` : '';
  }

  /**
   * The lines of the report: one for each member, or one for each invoice if the columns need them. A shared invoice is
   * divided among the members.
   */
  private createReportLines(): { contact: Contact; invoice?: Invoice }[] {
    const membersWithInvoices = this.viewMembershipInvoices();
    // Without such a column, a member with three invoices would appear on three identical lines,
    // so the report falls back to one line for each member.
    const needsInvoices = this.ordered().some(
      ({ type }) => type === 'payments' || type === 'registrationPayee',
    );
    if (!membersWithInvoices || !needsInvoices) return this.viewMembers().map((contact) => ({ contact }));

    return membersWithInvoices.flatMap(({ contact, invoices }) => {
      // `flatMap` accepts a single object as well as a list. Members without invoices therefore
      // keep a line, only without invoice values.
      if (!invoices.length) return { contact };
      return invoices.map((invoice) => ({
        contact,
        invoice: memberShareOf(invoice, contact.userAccountId),
      }));
    });
  }

  /** Loads the answers for the selected columns, by the id of the question. */
  private async loadAnswers(): Promise<Map<number, AnswersByMember>> {
    // This prefix also matches `registrationPayee`. The set below then merges equal ids, so a
    // question that is chosen for both the member and the payer is requested once.
    const answerFields = this.ordered().filter(({ type }) => type.startsWith('registration'));
    const questionIds = new Set(answerFields.map(({ data }) => data?.registrationOptionId));
    const questions = this.questions().filter(({ registrationOptionId }) =>
      questionIds.has(registrationOptionId),
    );
    const answersByQuestion = new Map<number, AnswersByMember>();
    await this.progress.runWithProgress('downloadWizard.registrationData', questions, async (question) => {
      const answers = await this.loadAnswersTo(question);
      // A question without data gets no entry. Storing an empty map instead would make a failure
      // look as if nobody had answered.
      if (answers) {
        answersByQuestion.set(question.registrationOptionId, answers);
      }
      // The pause is part of the awaited callback, so it also follows a question without data and
      // the last one.
      await wait(REQUEST_PAUSE_MS);
    });
    return answersByQuestion;
  }

  private async loadAnswersTo({
    clubOption,
    type,
  }: RegistrationOption): Promise<AnswersByMember | undefined> {
    // Without this id there is nothing to request. The question then counts as not loaded, just as
    // after a failed request.
    if (!clubOption?.clubRegistrationOptionId) return undefined;

    const response = await this.registration.clubRegistrationOptionAnswers(
      clubOption.clubRegistrationOptionId,
      type,
    );
    if (!response) return undefined;

    const answersByMember = new Map<number, RegistrationAnswer>();
    for (const answer of response.registrationOptionValues) {
      // If there are several answers, the first one counts.
      if (!answersByMember.has(answer.userAccountId)) {
        answersByMember.set(answer.userAccountId, answer);
      }
    }
    return answersByMember;
  }

  /** The ids of members who have completed the form, which means that they have signed a declaration. */
  private async loadSignedMemberIds(): Promise<Set<number> | undefined> {
    const isNeeded = this.ordered().some(({ label }) => label === 'reFormComplete');
    if (!isNeeded) return undefined;

    // One request serves the whole column, while `loadAnswers` makes one for each question.
    const response = await this.registration.clubRegistrationOptionAnswers(ALL_QUESTIONS, 'DECLARATION');
    if (response) return signedMemberIds(response.registrationOptionValues ?? []);

    // The message isn't awaited, so the report continues without the signatures, and the heading
    // of the column says that they are missing.
    void this.toasts.presentToast('downloadWizard.skipped');
    return undefined;
  }

  /** Loads the payments for the selected columns. */
  private async loadPayments(): Promise<PaymentData> {
    // The keys decide which requests are needed. Columns that start with `memInvoice` share one,
    // so choosing both `memInvoiceIssued` and `memInvoicePaidAmount` loads the membership invoices
    // once.
    const paymentKeys = this.ordered()
      .filter(({ type }) => type === 'payments')
      .map(({ data }) => data?.label ?? '');
    const requests: ('memberships' | 'overdue')[] = [];
    if (paymentKeys.some((key) => key.startsWith('memInvoice'))) {
      requests.push('memberships');
    }
    if (paymentKeys.includes('outstandingPayments')) {
      requests.push('overdue');
    }
    const memberIds = this.viewMembers().map(({ userAccountId }) => userAccountId);
    // The notice depends on the requests too. A report on 51 members shows it with
    // `outstandingPayments`, but not with profile columns alone.
    if (requests.length && memberIds.length > MANY_MEMBERS) {
      void this.toasts.presentToast(this.language.text('downloadWizard.many', { count: memberIds.length }));
    }

    // If a request fails, its column stays empty, so that nobody thinks that there is nothing to pay.
    const payments: PaymentData = {};
    await this.progress.runWithProgress('downloadWizard.paymentData', requests, async (request) => {
      if (request === 'memberships') {
        payments.memberships = await this.loadMemberships();
      } else {
        payments.overdueAmounts = await this.loadOverdueAmounts(memberIds);
      }
      await wait(REQUEST_PAUSE_MS);
    });
    return payments;
  }

  private async loadMemberships(): Promise<Map<number, MembershipSummary> | undefined> {
    // Members without a membership invoice get no entry in the result. `formatMembership` fills in
    // defaults for them.
    const invoices = await this.loadMembershipInvoices();
    if (!invoices) return undefined;

    const formatDay = (time: number, format: string) => this.dates.toFormat(time, format);
    return new Map(
      sharesByMember(invoices).map(([memberId, shares]) => [memberId, membershipData(shares, formatDay)]),
    );
  }

  private async loadOverdueAmounts(memberIds: number[]): Promise<Map<number, number> | undefined> {
    const invoices = await this.loadUnpaidInvoices(memberIds);
    // Only false means failure. An empty list passes this check and leads to an empty map, which
    // says that nobody has anything overdue.
    if (!invoices) return undefined;
    return new Map(sharesByMember(invoices).map(([memberId, shares]) => [memberId, overdueAmount(shares)]));
  }

  /**
   * The unpaid invoices of these members. Payments that are in progress or will be taken automatically aren't included.
   */
  private async loadUnpaidInvoices(memberIds: number[]): Promise<Invoice[] | false> {
    // Read once, so that loading the data and checking the invoices use the same club, even if the
    // current club changes in between.
    const club = this.club();
    const invoices = await this.payerInvoices.getPaymentsDue(memberIds);
    if (!invoices) return false;

    // Has to finish before the filter, because `isAutoPayable` answers at once and relies on this
    // data.
    await this.settlement.loadAutoPayData(club, invoices);
    return invoices.filter(
      (invoice) => !hasBankPayment(invoice) && !this.settlement.isAutoPayable(invoice, club),
    );
  }

  /** The membership invoices of the season in the report, or otherwise of the current season. */
  private async loadMembershipInvoices(): Promise<Invoice[] | false> {
    const season = this.clubSeason() ?? (await this.products.getCurrentClubSeason());
    // If there is no current season either, the request is still made, with -1 as the id.
    const clubSeasonId = season ? season.clubSeasonId : -1;
    return this.membershipInvoices.getMembershipInvoiceReport(
      { clubSeasonId, invoiceSearchField: 'created' },
      true,
    );
  }
}

/** The invoices of each member. If a family has a shared invoice, each member gets only their own part. */
function sharesByMember(invoices: readonly Invoice[]): [memberId: number, shares: Invoice[]][] {
  // A shared invoice can be listed under several members, so the part of each one is taken after
  // grouping, when it is known whose list it is in.
  return [...invoicesByMember(invoices)].map(([memberId, memberInvoices]) => [
    memberId,
    memberInvoices.map((invoice) => memberShareOf(invoice, memberId)),
  ]);
}

/** Whether the data for this payment column could be loaded. */
function isPaymentLoaded(columnKey: string | undefined, payments: PaymentData): boolean {
  // Any key other than `outstandingPayments`, even undefined, is treated as a membership column.
  const isOverdueColumn = columnKey === 'outstandingPayments';
  return isOverdueColumn ? !!payments.overdueAmounts : !!payments.memberships;
}

/** A member's value in a payment column. Empty if the data couldn't be loaded. */
function formatPayment(columnKey: string, userAccountId: number, payments: PaymentData): string {
  if (!isPaymentLoaded(columnKey, payments)) return '';
  if (columnKey === 'outstandingPayments') {
    // The data was loaded, so no entry means that nothing is overdue, and the cell shows 0.00. The
    // empty cell above means that the amount is unknown.
    const overdueAmount = payments.overdueAmounts?.get(userAccountId) ?? 0;
    return overdueAmount.toFixed(2);
  }
  return formatMembership(columnKey, payments.memberships?.get(userAccountId));
}

function formatMembership(columnKey: string, membership: MembershipSummary | undefined): string {
  // A member without membership invoices gets an empty `memInvoiceIssued` cell and 0.00 in the
  // columns for amounts.
  const { requested = '', amountPaid = 0, amountDue = 0 } = membership ?? {};
  if (columnKey === 'memInvoiceIssued') return requested;

  const amount = columnKey === 'memInvoicePaidAmount' ? amountPaid : amountDue;
  // `toFixed` uses two decimals and a point in every language, so 12.5 becomes 12.50.
  return amount.toFixed(2);
}

/**
 * The settings are loosely typed, and the cast isn't checked at run time. A club without saved
 * templates gives an empty list, so callers can search and filter it directly.
 */
const templatesOf = ({ clientSettings }: Pick<ClubRecord, 'clientSettings'>) =>
  (clientSettings?.['reportTemplates'] as ReportTemplate[] | undefined) ?? [];
