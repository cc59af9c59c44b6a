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
import { joinChoices, textToMarkup } from './question-text';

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

/**
 * The common base of the pages that edit a question. They close with "changes" if something was saved, and otherwise
 * with "cancel". After the browser's back button there is no result.
 */
@Directive()
export abstract class QuestionEditing extends FormScreen<'changes' | 'cancel'> implements OnInit {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef);
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  protected readonly ros = inject(ClubRegistrationOptionsService);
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
  readonly hasText = computed(() => !!(this.question().title.trim() || this.question().description));
  /** A choice that appears twice. It isn't allowed, because nobody could tell which of the two was chosen. */
  readonly repeatedChoice = computed(() => {
    const choices = this.localOptions().map((choice) => choice.trim());
    return this.hasChoices()
      ? choices.find((choice, at) => choice && choices.indexOf(choice) !== at)
      : undefined;
  });
  readonly canBeSaved = computed(() => {
    const hasChoice = this.localOptions().some((choice) => choice.trim());
    return this.hasText() && !this.repeatedChoice() && (!this.hasChoices() || hasChoice);
  });
  readonly isSaved = signal(false);

  ngOnInit(): void {
    const given = this.theRegOption();
    if (given) {
      this.openQuestion(given);
    } else {
      this.startNewQuestion(this.tag());
    }
  }

  /** Starts a new question. A privacy notice begins as a statement, which has no answer. */
  private startNewQuestion(tag = 'General'): void {
    const isNotice = tag.includes('Privacy');
    const type = isNotice ? 'STATEMENT' : 'TEXT';
    this.question.set({ ...createEmptyQuestion(), tag, type });
    this.localType.set(type);
    this.addDescription.set(isNotice);
  }

  private openQuestion(given: RegistrationOption): void {
    const clubOption = { ...defaultClubOption, ...given.clubOption };
    this.question.set({ ...structuredClone(given), clubOption, value: null });
    this.localOptions.set(choicesOf(given));
    this.localDescription.set(markupToText(given.description ?? ''));
    this.addDescription.set(!!given.description);
    this.localType.set(given.type === 'BOOLEAN' && given.photoPermission ? 'booleanPhoto' : given.type);
    this.savedQuestion = this.questionToSave();
  }

  private questionToSave(): RegistrationOption {
    const optionValues = joinChoices(this.localOptions());
    const options = optionValues ? optionValues.split('\n,') : [];
    return { ...this.question(), options, optionValues };
  }

  private createAnswerTypes() {
    const list = (key: string) => this.language.text(`regForms.registrationOptions.${key}`).split(', ');
    const names = list('typeChoices');
    const known = list('typeValues').map((type, index) => ({
      type: type as AnswerType,
      readableType: names[index] ?? type,
    }));
    const photo = this.language.text('regForms.registrationOptions.photo');
    return [...known, { type: 'booleanPhoto' as const, readableType: photo }];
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

  changeTag(tag: string): void {
    if (tag === this.question().tag) return;
    this.changeQuestion({ tag });
    if (tag !== 'Declarations') return;
    const first = ({ type }: { type: string }) => (type === 'DECLARATION' ? 0 : 1);
    this.answerTypes.update((types) =>
      [...types].sort((a, b) => first(a) - first(b) || b.type.localeCompare(a.type)),
    );
  }

  changeAnswerType(localType: AnswerType): void {
    if (localType === this.localType()) return;

    this.localType.set(localType);
    const photoPermission = localType === 'booleanPhoto';
    const type = localType === 'booleanPhoto' ? 'BOOLEAN' : localType;
    // Statements can't be required, because they have no answer. Yes-or-no questions are always required.
    const isFixed = type === 'BOOLEAN' || type === 'STATEMENT';
    const clubOption = { ...this.clubSettings(), ...(isFixed && { required: type === 'BOOLEAN' }) };
    this.changeQuestion({ type, photoPermission, clubOption });
    if (this.hasChoices() && !this.localOptions().length) {
      this.localOptions.set(['', '']);
    }
  }

  changeText(text: string, field: 'title' | 'description'): void {
    if (field === 'title') return this.changeQuestion({ title: text });
    this.localDescription.set(text);
    this.changeQuestion({ description: textToMarkup(text) });
  }

  changeChoice(index: number, text: string): void {
    if (this.localOptions()[index] === text) return;
    this.localOptions.update((options) => options.map((option, at) => (at === index ? text : option)));
    this.countChange();
  }

  addChoice(): void {
    this.localOptions.update((options) => [...options, '']);
    this.countChange();
    afterNextRender(
      () => {
        const fields = this.element.nativeElement.querySelectorAll<HTMLIonInputElement>('.choice ion-input');
        void focusField(fields[fields.length - 1]);
      },
      { injector: this.injector },
    );
  }

  removeChoice(index: number): void {
    this.localOptions.update((options) => options.filter((_, at) => at !== index));
    this.countChange();
  }

  moveChoice({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    if (previousIndex === currentIndex) return;
    const options = [...this.localOptions()];
    moveItemInArray(options, previousIndex, currentIndex);
    this.localOptions.set(options);
    this.countChange();
  }

  explainSetting(key: string): Promise<void> {
    return this.alerts.showMessage(undefined, `regForms.explainWhy.${key}`);
  }

  readonly save = new Task(async () => {
    const { dravoVoucherId, title } = this.currentClub();
    const owner = this.isTemplate() ? await this.chooseOwner(dravoVoucherId, title) : dravoVoucherId;
    if (owner === undefined) return;

    const [edits, mine] = [this.unsavedChanges(), this.questionToSave()];
    const wish = await this.mergeWithServerVersion(mine);
    if (!wish) return;

    const saved = await this.ros.saveRegistrationOption({ ...wish, dravoVoucherId: owner });
    if (!saved) return;

    this.changesCount++;
    this.isSaved.set(true);
    // Changes that were made during the request still have to be saved.
    this.unsavedChanges.update((count) => count - edits);
    if (saved.registrationOptionId === -1) return this.close('changes');

    const { registrationOptionId, clubOption } = saved;
    const { clubRegistrationOptionId = 0, orderIndex = 0 } = clubOption ?? {};
    const withIds = (question: RegistrationOption): RegistrationOption => ({
      ...question,
      registrationOptionId,
      dravoVoucherId: saved.dravoVoucherId,
      clubOption: {
        ...(question.clubOption ?? defaultClubOption),
        clubRegistrationOptionId,
        orderIndex,
        dravoVoucherId,
      },
    });
    if (this.unsavedChanges()) {
      this.question.update(withIds);
      this.savedQuestion = withIds(mine);
    } else {
      this.openQuestion(withIds(wish));
    }
    void this.toasts.presentToast('regForms.questionSaved');
  });

  /**
   * Combines the person's changes with the current version from the server. If this fails, it shows the error and
   * returns undefined.
   */
  private async mergeWithServerVersion(mine: RegistrationOption): Promise<RegistrationOption | undefined> {
    const { registrationOptionId } = mine;
    if (!this.savedQuestion || this.isNew()) return mine;

    const asked = await this.ros.getClubRegistrationOptions(this.currentClub(), true);
    if (!asked) return undefined;

    const theirs = asked.find((question) => question.registrationOptionId === registrationOptionId);
    if (theirs && (theirs.clubOption?.deleted ?? -1) < 0)
      return mergeChanges(this.savedQuestion, mine, theirs);
    if (!this.isClubQuestion()) return mine;

    this.savedQuestion = undefined;
    this.question.update((question) => ({
      ...question,
      registrationOptionId: -1,
      clubOption: { ...this.clubSettings(), clubRegistrationOptionId: 0 },
    }));
    await this.alerts.showMessage('regForms.deletedMeanwhile.header', 'regForms.deletedMeanwhile.message');
    return undefined;
  }

  startAnotherQuestion(): void {
    this.savedQuestion = undefined;
    this.startNewQuestion(this.question().tag);
    this.localOptions.set([]);
    this.localDescription.set('');
    this.isSaved.set(false);
  }

  private chooseOwner(club: number, title: string): Promise<number | undefined> {
    const text = (key: string) => this.language.text(`regForms.owner.${key}`, { title });
    return this.sheets.choose(text('header'), [
      { label: text('everybody'), value: -1 },
      { label: text('club'), value: club },
    ]);
  }

  readonly delete = new Task(async () => {
    const yes = 'regForms.delete';
    if (!(await this.alerts.confirm(yes, 'regForms.areYouSureDelete', yes))) return;

    const { registrationOptionId, clubOption } = this.question();
    const isClubs = this.isClubQuestion() || !!clubOption?.clubRegistrationOptionId;
    if (!isClubs) {
      void this.toasts.presentToast('regForms.deleteBrivelSuggestion');
    }
    const isDeleted = isClubs
      ? await this.ros.doDelete('deleteClubRegistrationOption', clubOption?.clubRegistrationOptionId ?? 0)
      : await this.ros.doDelete('deleteRegistrationOption', registrationOptionId);
    if (!isDeleted) return;

    void this.toasts.presentToast('regForms.deleted');
    await this.close('changes');
  });

  protected readonly hasChanges = () => this.unsavedChanges() > 0;

  protected override confirmDiscard(): Promise<boolean> {
    const text = 'regForms.unsaved';
    return this.alerts.confirm(`${text}.header`, `${text}.message`, `${text}.yes`);
  }

  protected override resultOnDismiss(): 'changes' | 'cancel' {
    return this.changesCount ? 'changes' : 'cancel';
  }
}
