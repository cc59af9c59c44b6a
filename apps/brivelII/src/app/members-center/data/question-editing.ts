import { type CdkDragDrop, moveItemInArray } from '@angular/cdk/drag-drop';
import {
  afterNextRender,
  computed,
  Directive,
  ElementRef,
  inject,
  Injector,
  input,
  type OnInit,
  signal,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LanguageService } from '@app/platform/data/language.service';
import { focusField } from '@app/platform/data/physical-keyboard';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { translateSectionTitle } from '@app/registration/data/section-name';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { Task } from '@app/shared/task';
import { markupToText } from '@common/markup-text';
import { isLive } from '@common/members';
import { mergeChanges } from '@common/merge-changes';
import { choicesOf, isTemplateClub, sectionTags } from '@common/registration-options';
import { defaultClubOption } from '@common/registration-questions';
import type {
  ClubRegistrationOption,
  RegistrationOption,
  RegistrationQuestionType,
} from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import { joinChoices, removeEmptyChoices, textToMarkup } from './question-text';

/**
 * The types of answers that can be chosen. "booleanPhoto" is a yes-or-no question that decides whether photos of the
 * member may be used.
 */
type AnswerType = RegistrationQuestionType | 'booleanPhoto';

const createEmptyQuestion = (): RegistrationOption => ({
  registrationOptionId: -1,
  dravoVoucherId: 0,
  tag: 'General',
  title: '',
  description: '',
  type: 'TEXT',
  newRegistrations: false,
  clubOption: defaultClubOption,
  value: null,
});

const textOf = ({ title, description }: RegistrationOption): string => `${title}\n${description ?? ''}`;

/** The other types follow in reverse alphabetical order. */
function moveDeclarationToStart<Choice extends { type: AnswerType }>(choices: readonly Choice[]): Choice[] {
  const isDeclaration = ({ type }: Choice) => type === 'DECLARATION';
  const otherChoices = choices.filter((choice) => !isDeclaration(choice));
  const sortedChoices = otherChoices.sort((choiceA, choiceB) => choiceB.type.localeCompare(choiceA.type));
  return [...choices.filter(isDeclaration), ...sortedChoices];
}

/** Adds the ids that the server has given to a new question. */
function withIdsFrom(
  savedQuestion: RegistrationOption,
  question: RegistrationOption,
  dravoVoucherId: number,
): RegistrationOption {
  const { clubRegistrationOptionId = 0, orderIndex = 0 } = savedQuestion.clubOption ?? {};
  return {
    ...question,
    registrationOptionId: savedQuestion.registrationOptionId,
    dravoVoucherId: savedQuestion.dravoVoucherId,
    clubOption: {
      ...(question.clubOption ?? defaultClubOption),
      clubRegistrationOptionId,
      orderIndex,
      dravoVoucherId,
    },
  };
}

/**
 * The common base of the pages that edit a question. They close with "changes" if something was saved, and otherwise
 * with "cancel". After the browser's back button there is no result.
 */
@Directive()
export abstract class QuestionEditing extends FormScreen<'changes' | 'cancel'> implements OnInit {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef);
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  protected readonly registrationOptions = inject(ClubRegistrationOptionsService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);

  /** The question to edit. Undefined to create a new one. */
  readonly theRegOption = input<RegistrationOption>();
  /** The section for a new question. */
  readonly tag = input<string>();
  readonly currentClub = input.required<ClubRecord>();

  readonly question = signal(createEmptyQuestion());
  readonly clubSettings = computed(() => this.question().clubOption ?? defaultClubOption);
  readonly localOptions = signal<string[]>([]);
  readonly localType = signal<AnswerType>('TEXT');
  readonly localDescription = signal('');
  readonly addDescription = signal(false);
  readonly unsavedChanges = signal(0);
  /**
   * The question as it was opened or last saved. Only the differences from it are saved, so that changes by others
   * aren't overwritten.
   */
  private savedQuestion?: RegistrationOption;
  protected changesCount = 0;

  readonly tags = sectionTags;
  readonly sectionNameOf = (tag: string) => translateSectionTitle(tag, this.language);
  readonly ageGroupChoices = this.language.text('regForms.registrationOptions.ageGroups').split(', ');
  readonly answerTypes = signal(this.createAnswerTypes());
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  readonly sectionContactLabels = computed(() =>
    (this.labels() ?? []).filter((label) => isLive(label) && label.displayAddressBook),
  );
  readonly hasChoices = computed(() => this.question().type.startsWith('MULT'));
  readonly previewedQuestion = computed(() => ({ ...this.question(), options: this.localOptions() }));
  readonly isNew = computed(() => this.question().registrationOptionId < 1);
  /** Whether this is the club in which Brivel manages the suggestions for all clubs. */
  readonly isTemplate = computed(() => isTemplateClub(this.currentClub()));
  protected readonly isClubQuestion = computed(() => this.question().dravoVoucherId > 0);
  readonly canDelete = computed(() => !this.isNew() && (this.isClubQuestion() || this.isTemplate()));
  /** The text of the question when it was opened or last saved. */
  private readonly savedText = signal('');
  /** Whether the text differs from the one that members have already answered. */
  readonly isReworded = computed(() => {
    const question = this.question();
    const hasAnswers = this.isClubQuestion() && !this.isNew() && question.type !== 'STATEMENT';
    return hasAnswers && textOf(question) !== this.savedText();
  });
  readonly hasText = computed(() => !!(this.question().title.trim() || this.question().description));
  /** A choice that appears twice. It isn't allowed, because nobody could tell which of the two was chosen. */
  readonly repeatedChoice = computed(() => {
    if (!this.hasChoices()) return undefined;
    const choices = this.localOptions().map((choice) => choice.trim());
    return choices.find((choice, index) => choice && choices.indexOf(choice) !== index);
  });
  readonly canBeSaved = computed(() => {
    const hasChoice = this.localOptions().some((choice) => choice.trim());
    const lacksChoices = this.hasChoices() && !hasChoice;
    return this.hasText() && !lacksChoices && !this.repeatedChoice();
  });
  readonly isSaved = signal(false);

  ngOnInit(): void {
    const question = this.theRegOption();
    if (question) {
      this.openQuestion(question);
    } else {
      this.startNewQuestion(this.tag());
    }
  }

  /** Starts a new question. A privacy notice begins as a statement, which has no answer. */
  private startNewQuestion(tag = 'General'): void {
    const isPrivacyNotice = tag.includes('Privacy');
    const type = isPrivacyNotice ? 'STATEMENT' : 'TEXT';
    this.question.set({ ...createEmptyQuestion(), tag, type });
    this.localType.set(type);
    this.addDescription.set(isPrivacyNotice);
  }

  /** Fills the fields of the page with a stored question. */
  private openQuestion(question: RegistrationOption): void {
    const clubOption = { ...defaultClubOption, ...question.clubOption };
    this.question.set({ ...structuredClone(question), clubOption, value: null });
    this.localOptions.set(choicesOf(question));
    this.localDescription.set(markupToText(question.description ?? ''));
    this.addDescription.set(!!question.description);
    const isPhotoQuestion = question.type === 'BOOLEAN' && question.photoPermission;
    this.localType.set(isPhotoQuestion ? 'booleanPhoto' : question.type);
    this.savedQuestion = this.questionToSave();
    this.savedText.set(textOf(question));
  }

  /** The question with the choices that the person has typed. */
  private questionToSave(): RegistrationOption {
    const options = removeEmptyChoices(this.localOptions());
    return { ...this.question(), options, optionValues: joinChoices(options) };
  }

  /** The types of answers with their names in the person's language. */
  private createAnswerTypes(): { type: AnswerType; readableType: string }[] {
    const text = (key: string) => this.language.text(`regForms.registrationOptions.${key}`);
    const types = text('typeValues').split(', ') as AnswerType[];
    const names = text('typeChoices').split(', ');
    const answerTypes = types.map((type, index) => ({ type, readableType: names[index] ?? type }));
    return [...answerTypes, { type: 'booleanPhoto', readableType: text('photo') }];
  }

  private countChange(): void {
    this.unsavedChanges.update((count) => count + 1);
  }

  changeQuestion(fields: Partial<RegistrationOption>): void {
    this.question.update((question) => ({ ...question, ...fields }));
    this.countChange();
  }

  changeClubSettings(fields: Partial<ClubRegistrationOption>): void {
    this.changeQuestion({ clubOption: { ...this.clubSettings(), ...fields } });
  }

  /** Moves the question to another section. For declarations, the type "DECLARATION" becomes the first in the list. */
  changeTag(tag: string): void {
    if (tag === this.question().tag) return;

    this.changeQuestion({ tag });
    if (tag === 'Declarations') {
      this.answerTypes.update(moveDeclarationToStart);
    }
  }

  changeAnswerType(answerType: AnswerType): void {
    if (answerType === this.localType()) return;

    this.localType.set(answerType);
    const isPhotoQuestion = answerType === 'booleanPhoto';
    const type = isPhotoQuestion ? 'BOOLEAN' : answerType;
    const clubOption = { ...this.clubSettings() };
    // Statements can't be required, because they have no answer. Yes-or-no questions are always required.
    if (type === 'STATEMENT') {
      clubOption.required = false;
    } else if (type === 'BOOLEAN') {
      clubOption.required = true;
    }
    this.changeQuestion({ type, photoPermission: isPhotoQuestion, clubOption });
    if (this.hasChoices() && !this.localOptions().length) {
      const emptyChoices = ['', ''];
      this.localOptions.set(emptyChoices);
    }
  }

  changeText(text: string, field: 'title' | 'description'): void {
    if (field === 'title') {
      this.changeQuestion({ title: text });
    } else {
      this.localDescription.set(text);
      this.changeQuestion({ description: textToMarkup(text) });
    }
  }

  changeChoice(changedIndex: number, text: string): void {
    if (this.localOptions()[changedIndex] === text) return;

    this.localOptions.update((choices) =>
      choices.map((choice, index) => (index === changedIndex ? text : choice)),
    );
    this.countChange();
  }

  addChoice(): void {
    this.localOptions.update((choices) => [...choices, '']);
    this.countChange();
    afterNextRender(() => this.focusLastChoice(), { injector: this.injector });
  }

  private focusLastChoice(): void {
    const fields = this.element.nativeElement.querySelectorAll<HTMLIonInputElement>('.choice ion-input');
    void focusField(fields[fields.length - 1]);
  }

  removeChoice(removedIndex: number): void {
    this.localOptions.update((choices) => choices.filter((_, index) => index !== removedIndex));
    this.countChange();
  }

  moveChoice({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    if (previousIndex === currentIndex) return;

    const choices = [...this.localOptions()];
    moveItemInArray(choices, previousIndex, currentIndex);
    this.localOptions.set(choices);
    this.countChange();
  }

  explainSetting(key: string): Promise<void> {
    return this.alerts.showMessage(undefined, `regForms.explainWhy.${key}`);
  }

  readonly save = new Task(async () => {
    const { dravoVoucherId, title } = this.currentClub();
    const ownerId = this.isTemplate() ? await this.chooseOwner(dravoVoucherId, title) : dravoVoucherId;
    if (ownerId === undefined) return;

    const savedChangeCount = this.unsavedChanges();
    const editedQuestion = this.questionToSave();
    const mergedQuestion = await this.mergeWithServerVersion(editedQuestion);
    if (!mergedQuestion) return;

    const answer = await this.registrationOptions.saveRegistrationOption({
      ...mergedQuestion,
      dravoVoucherId: ownerId,
    });
    if (!answer) return;

    this.changesCount++;
    this.isSaved.set(true);
    // Changes that were made during the request still have to be saved.
    this.unsavedChanges.update((count) => count - savedChangeCount);
    const hasNoId = answer.registrationOptionId === -1;
    if (hasNoId) {
      await this.close('changes');
      return;
    }

    const withNewIds = (question: RegistrationOption) => withIdsFrom(answer, question, dravoVoucherId);
    if (this.unsavedChanges()) {
      this.question.update(withNewIds);
      this.savedQuestion = withNewIds(editedQuestion);
      this.savedText.set(textOf(editedQuestion));
    } else {
      this.openQuestion(withNewIds(mergedQuestion));
    }
    const isSwitchedOff = editedQuestion.clubOption?.isLive === false;
    void this.toasts.presentToast(isSwitchedOff ? 'regForms.savedSwitchedOff' : 'regForms.questionSaved');
  });

  /**
   * Combines the person's changes with the current version from the server. If this fails, it shows the error and
   * returns undefined.
   */
  private async mergeWithServerVersion(
    editedQuestion: RegistrationOption,
  ): Promise<RegistrationOption | undefined> {
    if (!this.savedQuestion || this.isNew()) return editedQuestion;

    const questions = await this.registrationOptions.reloadClubRegistrationOptions(this.currentClub());
    if (!questions) return undefined;

    const serverVersion = questions.find(
      ({ registrationOptionId }) => registrationOptionId === editedQuestion.registrationOptionId,
    );
    const isDeleted = !serverVersion || (serverVersion.clubOption?.deleted ?? -1) >= 0;
    if (!isDeleted) return mergeChanges(this.savedQuestion, editedQuestion, serverVersion);
    if (!this.isClubQuestion()) return editedQuestion;

    await this.turnIntoNewQuestion();
    return undefined;
  }

  /** Somebody else has deleted the question. It stays on the page, and can be saved as a new one. */
  private async turnIntoNewQuestion(): Promise<void> {
    this.savedQuestion = undefined;
    this.question.update((question) => ({
      ...question,
      registrationOptionId: -1,
      clubOption: { ...this.clubSettings(), clubRegistrationOptionId: 0 },
    }));
    await this.alerts.showMessage('regForms.deletedMeanwhile.header', 'regForms.deletedMeanwhile.message');
  }

  startAnotherQuestion(): void {
    this.savedQuestion = undefined;
    this.startNewQuestion(this.question().tag);
    this.localOptions.set([]);
    this.localDescription.set('');
    this.isSaved.set(false);
  }

  /** Asks whether a question is for all clubs or only for this one. Returns the id of the club, or -1 for all clubs. */
  private chooseOwner(clubId: number, title: string): Promise<number | undefined> {
    const text = (key: string) => this.language.text(`regForms.owner.${key}`, { title });
    return this.sheets.choose(text('header'), [
      { label: text('everybody'), value: -1 },
      { label: text('club'), value: clubId },
    ]);
  }

  readonly delete = new Task(async () => {
    const isSure = await this.alerts.confirm(
      'regForms.delete',
      'regForms.areYouSureDelete',
      'regForms.delete',
    );
    if (!isSure) return;

    const isDeleted = await this.deleteQuestion();
    if (!isDeleted) return;

    void this.toasts.presentToast('regForms.deleted');
    await this.close('changes');
  });

  private async deleteQuestion(): Promise<boolean> {
    const { registrationOptionId, clubOption } = this.question();
    const clubRegistrationOptionId = clubOption?.clubRegistrationOptionId ?? 0;
    const isUsedByClub = this.isClubQuestion() || clubRegistrationOptionId !== 0;
    if (isUsedByClub) {
      return this.registrationOptions.doDelete('deleteClubRegistrationOption', clubRegistrationOptionId);
    }
    void this.toasts.presentToast('regForms.deleteBrivelSuggestion');
    return this.registrationOptions.doDelete('deleteRegistrationOption', registrationOptionId);
  }

  protected readonly hasChanges = () => this.unsavedChanges() > 0;

  protected override confirmDiscard(): Promise<boolean> {
    return this.alerts.confirm('regForms.unsaved.header', 'regForms.unsaved.message', 'regForms.unsaved.yes');
  }

  protected override resultOnDismiss(): 'changes' | 'cancel' {
    return this.changesCount ? 'changes' : 'cancel';
  }
}
