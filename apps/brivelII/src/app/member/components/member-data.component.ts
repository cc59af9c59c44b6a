import { Component, computed, inject, input, output, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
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
import { ageOf, fullName, relativeIds } from '@common/members';
import { choicesOf, MEDICAL_TAG, splitAnswer } from '@common/registration-options';
import { answerText, hasOutdatedAnswer } from '@common/registration-questions';
import { withTimeout } from '@common/wait';
import type { Contact } from '@common/wire/contacts';
import type { RegistrationAnswer, RegistrationOption } from '@common/wire/registration';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';

/** The types of questions whose answers can be changed here. */
const EDITABLE_TYPES = ['BOOLEAN', 'MULTInSINGLEANSWER', 'MULTInMULTIANSWER', 'TEXT', 'LONG_TEXT'];

/** If an answer isn't saved after this time, it is shown as not sent yet. */
const SAVE_TIMEOUT_MS = 2000;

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

  /** Read this before `getContactSync()`, so that names also appear if the club’s members load later. */
  private readonly members = toSignal(this.addressBook.viewAddressBook);

  readonly section = input.required<string>();
  /** The member, with their answers in `registrationOptions`. */
  readonly contact = input.required<Contact>();
  /** True if the reader is the member or their guardian. */
  readonly isOwner = input(false);
  readonly adminView = input(false);
  /** True if the reader can change the answers. */
  readonly canAnswer = input(false);
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();
  /** The phone number that the reader wants to call. */
  readonly telephone = output<string>();
  /** Asks the page to load the answers again, because one was changed or the reader has tapped the button. */
  readonly refreshAnswers = output();

  protected readonly isMedical = computed(() => this.section() === 'isMedical');
  /** The questions that are shown, grouped by their headings. */
  protected readonly sections = computed(() => {
    const questions = this.contact().registrationOptions?.answers ?? [];
    const shownQuestions = questions.filter(({ tag }) => (tag === MEDICAL_TAG) === this.isMedical());
    const headings = [...new Set(shownQuestions.map(({ tag }) => tag))];
    return headings.map((heading) => ({
      heading,
      questions: shownQuestions.filter(({ tag }) => tag === heading),
    }));
  });
  protected readonly memberName = computed(() => fullName(this.contact()));
  protected readonly titleOf = (question: RegistrationOption) =>
    questionTitle(question, this.currentClub(), this.memberName());
  protected readonly headingText = (heading: string) => translateSectionTitle(heading, this.language);
  /** The id of the question whose answer is being edited, or 0. */
  protected readonly editing = signal(0);
  /** True if the member is an adult, or if their age is unknown. */
  private readonly over18 = computed(() => {
    const age = ageOf(this.contact().dob);
    return age === 'Unknown' || age >= 18;
  });

  /** An answer to this question that hasn't reached the server yet. */
  protected unsentAnswerTo(question: RegistrationOption): RegistrationOption | undefined {
    const { userAccountId } = this.contact();
    const unsentAnswers = this.writes
      .requestsOf('answerRegistrationOption')
      .map(({ registrationOption }) => registrationOption)
      .filter(({ value }) => value?.userAccountId === userAccountId)
      .filter(({ registrationOptionId }) => registrationOptionId === question.registrationOptionId);
    return unsentAnswers.at(-1);
  }

  protected canSeeAnswer({ sensitive }: RegistrationOption): boolean {
    return !sensitive || this.adminView() || this.isOwner();
  }

  protected canEdit({ type, value, clubOption }: RegistrationOption): boolean {
    const isEditingAnswer = this.editing() !== 0;
    if (isEditingAnswer || !this.canAnswer()) return false;

    const needsGuardian = !!clubOption?.requiresGuardian && !this.over18();
    if (needsGuardian) return false;

    // Members can still agree to a declaration that they left open in the form, but they can't withdraw their agreement
    // here.
    const isOpenDeclaration = type === 'DECLARATION' && !value?.booleanValue;
    return EDITABLE_TYPES.includes(type) || (isOpenDeclaration && this.isOwner());
  }

  /** The phone number that the member has given as an answer, or an empty text. */
  protected phoneNumberIn({ title, value }: RegistrationOption): string {
    const asksForNumber = /contact number|telephone|phone number|tel[eé]fono/i.test(title);
    if (this.editing() || !asksForNumber) return '';
    return value?.textValue ?? '';
  }

  protected readonly hasOutdatedAnswer = hasOutdatedAnswer;

  /** The answer as plain text, because people may have typed anything. */
  protected printedAnswer(question: RegistrationOption): string {
    const { type, value } = question;
    const unanswered = this.language.text('memberData.unanswered');
    if (!value) return unanswered;

    if (type === 'BOOLEAN' || hasOutdatedAnswer(question)) {
      const yesOrNo = (isYes: boolean) => this.language.text(isYes ? 'regForms.yes' : 'regForms.no');
      return answerText(question, value, yesOrNo) || unanswered;
    }
    if (type === 'DECLARATION') return this.printedDeclaration(value);

    const { textValue = '' } = value;
    if (type === 'MULTInMULTIANSWER') {
      const selectedChoices = splitAnswer(textValue, choicesOf(question));
      return selectedChoices.join(', ') || textValue || unanswered;
    }
    return textValue || unanswered;
  }

  /**
   * Says who has agreed to a declaration, and when. An administrator may have opened the form for the family, or copied the
   * link with which they opened it.
   */
  private printedDeclaration({ booleanValue, userValue, answered }: RegistrationAnswer): string {
    if (!booleanValue) return this.language.text('memberData.unconfirmed');

    const signer = this.findMember(userValue);
    const name = signer ? fullName(signer) : '';
    const date = this.dates.toLocaleString(answered ?? 0);
    const isHelper = !!signer?.voucherAdministrator && !this.isFamily(signer);
    return this.language.text(isHelper ? 'memberData.confirmedWithHelp' : 'memberData.confirmed', {
      name,
      date,
    });
  }

  /** The name of the officer who has given an answer for the member, or an empty text. */
  protected nameOfOfficer({ value }: RegistrationOption): string {
    const officer = this.findMember(value?.officerId);
    return officer ? fullName(officer) : '';
  }

  private findMember(userAccountId = 0): Contact | undefined {
    this.members();
    return this.addressBook.getContactSync(userAccountId);
  }

  private isFamily({ userAccountId }: Contact): boolean {
    const { guardians, addressBookId, userAccountId: memberId } = this.contact();
    return userAccountId === memberId || relativeIds(guardians, addressBookId).includes(userAccountId);
  }

  protected readonly saveAnswer = new Task(
    async (question: RegistrationOption, answeredQuestion: RegistrationOption) => {
      const isUnchanged = answeredQuestion === question;
      if (isUnchanged) {
        this.editing.set(0);
        return;
      }

      const saving = this.registration.saveRegAnswer(answeredQuestion);
      const resultInTime = await withTimeout(saving, SAVE_TIMEOUT_MS);
      // Without a connection, the answer waits on the device and is shown as not sent yet.
      if (resultInTime === undefined) {
        this.editing.set(0);
        void saving.then((savedQuestion) =>
          savedQuestion ? this.handleSavedAnswer(savedQuestion) : undefined,
        );
        return;
      }

      const savedQuestion = await saving;
      // If saving failed, the field stays open for another attempt.
      if (!savedQuestion) return;

      await this.handleSavedAnswer(savedQuestion);
      this.editing.set(0);
    },
  );

  /** Loads the answers again, and updates what the member's profile says about health and photos. */
  private async handleSavedAnswer(question: RegistrationOption): Promise<void> {
    this.refreshAnswers.emit();
    if (question.medicalData) {
      await this.registration.checkAndUpdateMedical(question);
    }
    if (question.photoPermission) {
      await this.registration.checkAndUpdateUserPref(question, 'photoPermission');
    }
  }
}
