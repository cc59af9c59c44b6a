import { Component, computed, inject, input, output, signal } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { translateSectionTitle } from '@app/registration/data/section-name';
import { WaitingWritesService } from '@app/session/data/waiting-writes.service';
import { RegQuestionComponent } from '@app/shared/components/reg-question.component';
import { questionTitle } from '@app/shared/data/question-title';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { ageOf, fullName } from '@common/members';
import { choicesOf, MEDICAL_TAG, splitAnswer } from '@common/registration-options';
import { answerText, hasOutdatedAnswer } from '@common/registration-questions';
import { withTimeout } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';

const editable = ['BOOLEAN', 'MULTInSINGLEANSWER', 'MULTInMULTIANSWER', 'TEXT', 'LONG_TEXT'];

/** If an answer isn't saved after this time, it is shown as not sent yet. */
const PATIENCE = 2000;

/** A member's answers to the club's questions. It shows either the medical ones, or all others under their headings. */
@Component({
  selector: 'app-member-data',
  imports: [ionic, RegQuestionComponent, TranslatePipe],
  templateUrl: './member-data.component.html',
  styleUrl: './member-data.component.css',
})
export class MemberDataComponent {
  private readonly addressBook = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly registration = inject(ClubRegistrationOptionsService);
  private readonly writes = inject(WaitingWritesService);

  readonly section = input.required<string>();
  /** The member, with their answers in `registrationOptions`. */
  readonly contact = input.required<Contact>();
  /** The reader is the member, or their guardian. */
  readonly isOwner = input(false);
  readonly adminView = input(false);
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();
  /** The phone number that the reader wants to call. */
  readonly telephone = output<string>();
  /** An answer was changed, or the reader has asked to load the answers again. */
  readonly refreshAnswers = output();

  protected readonly isMedical = computed(() => this.section() === 'isMedical');
  protected readonly sections = computed(() => {
    const answers = this.contact().registrationOptions?.answers ?? [];
    const shown = answers.filter(({ tag }) => (tag === MEDICAL_TAG) === this.isMedical());
    return [...new Set(shown.map(({ tag }) => tag))].map((heading) => ({
      heading,
      questions: shown.filter(({ tag }) => tag === heading),
    }));
  });
  protected readonly name = computed(() => fullName(this.contact()));
  protected readonly titleOf = (question: RegistrationOption) =>
    questionTitle(question, this.currentClub(), this.name());
  protected readonly sectionOf = (heading: string) => translateSectionTitle(heading, this.language);
  protected readonly editing = signal(0);
  private readonly over18 = computed(() => {
    const age = ageOf(this.contact().dob);
    return age === 'Unknown' || age >= 18;
  });

  /** An answer to this question that hasn't reached the server yet. */
  protected waiting({ registrationOptionId }: RegistrationOption): RegistrationOption | undefined {
    return this.writes
      .requestsOf('answerRegistrationOption')
      .map(({ registrationOption }) => registrationOption)
      .filter(
        (one) =>
          one.registrationOptionId === registrationOptionId &&
          one.value?.userAccountId === this.contact().userAccountId,
      )
      .at(-1);
  }

  protected sees({ sensitive }: RegistrationOption): boolean {
    return !sensitive || this.adminView() || this.isOwner();
  }

  protected canEdit({ type, value, clubOption }: RegistrationOption): boolean {
    if (this.editing() || !(this.isOwner() || this.adminView())) return false;
    if (clubOption?.requiresGuardian && !this.over18()) return false;
    // Members can still agree to a declaration that they left open in the form, but they can't withdraw their agreement
    // here.
    return editable.includes(type) || (type === 'DECLARATION' && !value?.booleanValue && this.isOwner());
  }

  protected numberIn({ title, value }: RegistrationOption): string {
    const isPhone = /contact number|telephone|phone number|tel[eé]fono/i.test(title);
    return (!this.editing() && isPhone && value?.textValue) || '';
  }

  protected readonly hasOutdatedAnswer = hasOutdatedAnswer;

  /** The answer as plain text, because people may have typed anything. */
  protected printedAnswer(question: RegistrationOption): string {
    const { type, value } = question;
    const text = (key: string, names = {}) => this.language.text(key, names);
    if (!value) return text('memberData.unanswered');
    if (type === 'BOOLEAN' || hasOutdatedAnswer(question)) {
      const said = answerText(question, value, (is) => text(is ? 'regForms.yes' : 'regForms.no'));
      return said || text('memberData.unanswered');
    }
    if (type === 'DECLARATION') {
      if (!value.booleanValue) return text('memberData.unconfirmed');
      const by = this.addressBook.getContactSync(value.userValue ?? 0);
      const date = this.dates.toLocaleString(value.answered ?? 0);
      return text('memberData.confirmed', { name: by ? fullName(by) : '', date });
    }

    const answer = value.textValue ?? '';
    const listed = type === 'MULTInMULTIANSWER' && splitAnswer(answer, choicesOf(question)).join(', ');
    return listed || answer || text('memberData.unanswered');
  }

  protected readonly save = new Task(async (question: RegistrationOption, answered: RegistrationOption) => {
    if (answered !== question) {
      const saving = this.registration.saveRegAnswer(answered);
      // Without a connection, the answer waits on the device and is shown as not sent yet.
      if ((await withTimeout(saving, PATIENCE)) === undefined) {
        this.editing.set(0);
        void saving.then((saved) => (saved ? this.saved(saved) : undefined));
        return;
      }
      const saved = await saving;
      // If saving failed, the field stays open for another attempt.
      if (!saved) return;
      await this.saved(saved);
    }
    this.editing.set(0);
  });

  private async saved(question: RegistrationOption): Promise<void> {
    this.refreshAnswers.emit();
    if (question.medicalData) {
      await this.registration.checkAndUpdateMedical(question);
    }
    if (question.photoPermission) {
      await this.registration.checkAndUpdateUserPref(question, 'photoPermission');
    }
  }
}
