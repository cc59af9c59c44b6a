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
import { sectionName } from '@app/registration/data/section-name';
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

/** The types of answers in the list. "booleanPhoto" is a question for yes or no that decides about photos. */
type AnswerType = RegistrationQuestionType | 'booleanPhoto';

const blank = (): RegistrationOption => ({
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
 * The common base for editing a question. It closes with "changes" if something was saved, and otherwise with "cancel".
 * After the browser's back button there is no result.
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

  readonly questions = signal(blank());
  readonly settings = computed(() => this.questions().clubOption ?? defaultClubOption);
  readonly localOptions = signal<string[]>([]);
  readonly localType = signal<AnswerType>('TEXT');
  readonly localDescription = signal('');
  readonly addDescription = signal(false);
  readonly unsavedChanges = signal(0);
  /**
   * The question as it was opened or last saved. Only the differences from it are saved, so that changes by others
   * aren't overwritten.
   */
  private before?: RegistrationOption;
  protected changesCount = 0;

  readonly tags = sectionTags;
  readonly tagName = (tag: string) => sectionName(tag, this.language);
  readonly ageGroupChoices = this.language.text('regForms.registrationOptions.ageGroups').split(', ');
  readonly answerTypes = signal(this.typesInOrder());
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  readonly sectionContactLabels = computed(() =>
    (this.labels() ?? []).filter((label) => isLive(label) && label.displayAddressBook),
  );
  readonly hasChoices = computed(() => this.questions().type.startsWith('MULT'));
  readonly shown = computed(() => ({ ...this.questions(), options: this.localOptions() }));
  readonly isNew = computed(() => this.questions().registrationOptionId < 1);
  /** Whether this is the club in which Brivel manages the suggestions for all clubs. */
  readonly isTemplate = computed(() => isTemplateClub(this.currentClub()));
  protected readonly isOwn = computed(() => this.questions().dravoVoucherId > 0);
  readonly canDelete = computed(() => !this.isNew() && (this.isOwn() || this.isTemplate()));
  readonly hasText = computed(() => !!(this.questions().title.trim() || this.questions().description));
  /** A choice that appears twice. It isn't allowed, because nobody could tell which of the two was chosen. */
  readonly sameChoice = computed(() => {
    const choices = this.localOptions().map((choice) => choice.trim());
    return this.hasChoices()
      ? choices.find((choice, at) => choice && choices.indexOf(choice) !== at)
      : undefined;
  });
  readonly isReady = computed(() => {
    const hasChoice = this.localOptions().some((choice) => choice.trim());
    return this.hasText() && !this.sameChoice() && (!this.hasChoices() || hasChoice);
  });
  readonly isSaved = signal(false);

  ngOnInit(): void {
    const given = this.theRegOption();
    if (given) {
      this.show(given);
    } else {
      this.begin(this.tag());
    }
  }

  /** Starts a new question. A privacy notice begins as a statement, which has no answer. */
  private begin(tag = 'General'): void {
    const isNotice = tag.includes('Privacy');
    const type = isNotice ? 'STATEMENT' : 'TEXT';
    this.questions.set({ ...blank(), tag, type });
    this.localType.set(type);
    this.addDescription.set(isNotice);
  }

  private show(given: RegistrationOption): void {
    const clubOption = { ...defaultClubOption, ...given.clubOption };
    this.questions.set({ ...structuredClone(given), clubOption, value: null });
    this.localOptions.set(choicesOf(given));
    this.localDescription.set(markupToText(given.description ?? ''));
    this.addDescription.set(!!given.description);
    this.localType.set(given.type === 'BOOLEAN' && given.photoPermission ? 'booleanPhoto' : given.type);
    this.before = this.asSaved();
  }

  private asSaved(): RegistrationOption {
    const optionValues = joinChoices(this.localOptions());
    const options = optionValues ? optionValues.split('\n,') : [];
    return { ...this.questions(), options, optionValues };
  }

  private typesInOrder() {
    const list = (key: string) => this.language.text(`regForms.registrationOptions.${key}`).split(', ');
    const names = list('typeChoices');
    const known = list('typeValues').map((type, index) => ({
      type: type as AnswerType,
      readableType: names[index] ?? type,
    }));
    const photo = this.language.text('regForms.registrationOptions.photo');
    return [...known, { type: 'booleanPhoto' as const, readableType: photo }];
  }

  private bumpChanges(): void {
    this.unsavedChanges.update((count) => count + 1);
  }

  change(fields: Partial<RegistrationOption>): void {
    this.questions.update((question) => ({ ...question, ...fields }));
    this.bumpChanges();
  }

  decide(fields: Partial<ClubRegistrationOption>): void {
    this.change({ clubOption: { ...this.settings(), ...fields } });
  }

  changeTag(tag: string): void {
    if (tag === this.questions().tag) return;
    this.change({ tag });
    if (tag !== 'Declarations') return;
    const first = ({ type }: { type: string }) => (type === 'DECLARATION' ? 0 : 1);
    this.answerTypes.update((types) =>
      [...types].sort((a, b) => first(a) - first(b) || b.type.localeCompare(a.type)),
    );
  }

  typeChanged(localType: AnswerType): void {
    if (localType === this.localType()) return;

    this.localType.set(localType);
    const photoPermission = localType === 'booleanPhoto';
    const type = localType === 'booleanPhoto' ? 'BOOLEAN' : localType;
    // Statements can't be required, because they have no answer. Questions for yes or no always are.
    const isFixed = type === 'BOOLEAN' || type === 'STATEMENT';
    const clubOption = { ...this.settings(), ...(isFixed && { required: type === 'BOOLEAN' }) };
    this.change({ type, photoPermission, clubOption });
    if (this.hasChoices() && !this.localOptions().length) {
      this.localOptions.set(['', '']);
    }
  }

  updateModel(text: string, field: 'title' | 'description'): void {
    if (field === 'title') return this.change({ title: text });
    this.localDescription.set(text);
    this.change({ description: textToMarkup(text) });
  }

  optionIn(index: number, text: string): void {
    if (this.localOptions()[index] === text) return;
    this.localOptions.update((options) => options.map((option, at) => (at === index ? text : option)));
    this.bumpChanges();
  }

  addAnswers(): void {
    this.localOptions.update((options) => [...options, '']);
    this.bumpChanges();
    afterNextRender(
      () => {
        const fields = this.element.nativeElement.querySelectorAll<HTMLIonInputElement>('.choice ion-input');
        void focusField(fields[fields.length - 1]);
      },
      { injector: this.injector },
    );
  }

  removeAnswers(index: number): void {
    this.localOptions.update((options) => options.filter((_, at) => at !== index));
    this.bumpChanges();
  }

  reorderItems({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    if (previousIndex === currentIndex) return;
    const options = [...this.localOptions()];
    moveItemInArray(options, previousIndex, currentIndex);
    this.localOptions.set(options);
    this.bumpChanges();
  }

  explainWhy(key: string): Promise<void> {
    return this.alerts.showMessage(undefined, `regForms.explainWhy.${key}`);
  }

  readonly save = new Task(async () => {
    const { dravoVoucherId, title } = this.currentClub();
    const owner = this.isTemplate() ? await this.chooseOwner(dravoVoucherId, title) : dravoVoucherId;
    if (owner === undefined) return;

    const [edits, mine] = [this.unsavedChanges(), this.asSaved()];
    const wish = await this.overOthers(mine);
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
      this.questions.update(withIds);
      this.before = withIds(mine);
    } else {
      this.show(withIds(wish));
    }
    void this.toasts.presentToast('regForms.questionSaved');
  });

  /**
   * Combines the person's changes with the current version from the server. If this fails, it shows the error and
   * returns undefined.
   */
  private async overOthers(mine: RegistrationOption): Promise<RegistrationOption | undefined> {
    const { registrationOptionId } = mine;
    if (!this.before || this.isNew()) return mine;

    const asked = await this.ros.getClubRegistrationOptions(this.currentClub(), true);
    if (!asked) return undefined;

    const theirs = asked.find((question) => question.registrationOptionId === registrationOptionId);
    if (theirs && (theirs.clubOption?.deleted ?? -1) < 0) return mergeChanges(this.before, mine, theirs);
    if (!this.isOwn()) return mine;

    this.before = undefined;
    this.questions.update((question) => ({
      ...question,
      registrationOptionId: -1,
      clubOption: { ...this.settings(), clubRegistrationOptionId: 0 },
    }));
    await this.alerts.showMessage('regForms.deletedMeanwhile.header', 'regForms.deletedMeanwhile.message');
    return undefined;
  }

  another(): void {
    this.before = undefined;
    this.begin(this.questions().tag);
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

    const { registrationOptionId, clubOption } = this.questions();
    const isClubs = this.isOwn() || !!clubOption?.clubRegistrationOptionId;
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
