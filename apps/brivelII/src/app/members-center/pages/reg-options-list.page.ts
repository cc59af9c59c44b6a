/*
 * Shows a club's registration questions and privacy notices as a filtered list that can be sorted,
 * and starts the changes to them. The state centres on the `registerOptions` signal: loading,
 * switching and dropping write to it, and the visible list is computed from it together with the
 * segment and the age filter. Switching and sorting are saved through `QuestionListService`, while
 * creating and editing happen in a modal. After an edit or an added suggestion, the whole list is
 * loaded again instead of being patched.
 */
import { CdkDrag, type CdkDragDrop, CdkDragPreview, CdkDropList } from '@angular/cdk/drag-drop';
import { Component, computed, inject, input, type OnInit, signal } from '@angular/core';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { translateSectionTitle } from '@app/registration/data/section-name';
import { DragGripComponent } from '@app/shared/components/drag-grip.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, sidePanel } from '@app/shared/modal.service';
import { needHelp } from '@app/sign-up/sign-up.screens';
import type { RegistrationAgeGroup, RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import type { ToggleCustomEvent } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { FormPreviewService } from '../data/form-preview.service';
import {
  ageGroups,
  filterRegistarOptions,
  type FormSegment,
  moveDroppedQuestion,
} from '../data/form-questions';
import { QuestionListService } from '../data/question-list.service';
import { markupToLine } from '../data/question-text';
import { optionMenu, regQuestionEditor } from '../reg-forms.screens';

/** The club's questions and privacy notices, in the order in which members see them. */
@Component({
  selector: 'app-reg-options-list',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkDrag,
    DragGripComponent,
    CdkDragPreview,
    CdkDropList,
    NotLoadedComponent,
    TranslatePipe,
  ],
  templateUrl: './reg-options-list.page.html',
  styleUrl: './reg-options-list.page.css',
})
export class RegOptionsListPage extends ModalScreen<void> implements OnInit {
  private readonly alerts = inject(AlertsService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly language = inject(LanguageService);
  private readonly list = inject(QuestionListService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly previews = inject(FormPreviewService);
  private readonly registrationOptions = inject(ClubRegistrationOptionsService);

  /**
   * A required input can't be read before Angular has set it, so the first load starts in
   * `ngOnInit` and not in a field or constructor.
   */
  readonly currentClub = input.required<ClubRecord>();

  protected readonly segments = ['Registration Form', 'Privacy notice'] as const;
  protected readonly listFilters = ageGroups;
  protected readonly selectedSegment = signal<FormSegment>('Registration Form');
  protected readonly activeFilter = signal<RegistrationAgeGroup>('ALL');
  /** The club's questions. Undefined until they are loaded. */
  protected readonly registerOptions = signal<RegistrationOption[] | undefined>(undefined);
  /**
   * True only if a load failed and there is no earlier list to show instead.
   */
  protected readonly hasFailed = signal(false);
  /**
   * Stays undefined until the questions are loaded, so "not loaded yet" remains distinct from an
   * empty list. An empty array is truthy and goes through the filter as usual.
   */
  protected readonly filteredRegisterQuestions = computed(() => {
    const questions = this.registerOptions();
    return questions && filterRegistarOptions(questions, this.selectedSegment(), this.activeFilter());
  });
  /** Questions can't be moved in a filtered list. */
  protected readonly canReorder = computed(
    () => this.activeFilter() === 'ALL' || this.selectedSegment() === 'Privacy notice',
  );
  protected readonly showToggleBtn = signal(false);
  /**
   * True from a drop until the new order is saved or rolled back. Meanwhile `addQuestions` returns
   * at once, so a click at the end of a drag doesn't open the editor.
   */
  private justDropped = false;

  ngOnInit(): void {
    void this.getRegistrationOptionsByTeamId();
  }

  /** Loads the club's questions. */
  protected async getRegistrationOptionsByTeamId(): Promise<void> {
    // Clears an earlier failure before the new attempt, so a retry doesn't run with the error
    // still set.
    this.hasFailed.set(false);
    const questions = await this.registrationOptions.reloadClubRegistrationOptions(this.currentClub());
    if (questions) {
      this.registerOptions.set(questions);
    } else {
      // If a reload fails, the old list stays in place. An empty array counts as an old list, too:
      // a club with no questions keeps its empty list, and the failure is reported only if nothing
      // was ever loaded.
      const hasOldQuestions = !!this.registerOptions();
      this.hasFailed.set(!hasOldQuestions);
    }
  }

  protected segmentChanged(segment: unknown): void {
    // The cast checks nothing at runtime, so the caller has to pass one of the values in
    // `segments`.
    this.selectedSegment.set(segment as FormSegment);
  }

  protected addFilter(group: RegistrationAgeGroup): void {
    this.activeFilter.set(group);
  }

  /** Shows or hides the switches for the questions. */
  protected toggleLive(): void {
    this.showToggleBtn.update((isShown) => !isShown);
  }

  protected headingOf({ tag, type }: RegistrationOption): string {
    const section = translateSectionTitle(tag, this.language);
    const answerType = this.language.text(`regForms.types.${type}`);
    return `${section} · ${answerType}`;
  }

  /** The title of a question. Very short titles are followed by the description. */
  protected titleOf({ title, description }: RegistrationOption): string {
    // "DOB" has 3 characters, so the description is appended; "Email" has 5 and stands alone. An
    // empty part is filtered out before joining, so no stray space remains.
    const isShort = title.length < 5;
    if (!isShort) return title;
    return [title, markupToLine(description)].filter(Boolean).join(' ');
  }

  /** The settings of a question as text, such as "Adults · Required". */
  protected questionDetails({ clubOption, newRegistrations }: RegistrationOption): string {
    // Without `clubOption` there are no club settings to describe, so the text only marks the
    // question as a suggestion.
    if (!clubOption) return this.language.text('regForms.marks.suggestion');

    const { ageGroup, required, requiresGuardian, contactLabelIds } = clubOption;
    // The order here is the order on the screen. Settings that are off become empty strings, which
    // are removed before the lookup. For example, `ageGroup` "ALL" with only `required` set leaves
    // `groups.ALL` and `marks.required`, so two texts are joined.
    const keys = [
      `groups.${ageGroup}`,
      required ? 'marks.required' : '',
      requiresGuardian ? 'marks.guardian' : '',
      newRegistrations ? 'marks.newMembers' : '',
      contactLabelIds?.length ? 'marks.sections' : '',
    ];
    const details = keys.filter(Boolean).map((key) => this.language.text(`regForms.${key}`));
    return details.join(' · ');
  }

  /**
   * Has three results: true or false for a question of the club, and undefined for a suggestion.
   * `makeLive` depends on undefined staying distinct from false.
   */
  protected readonly liveState = (option: RegistrationOption) =>
    this.list.isSwitchedOn(option, this.currentClub());

  /** Switches a question on or off. A suggestion becomes a question of the club first. */
  protected async makeLive(
    question: RegistrationOption,
    { detail, target }: ToggleCustomEvent,
  ): Promise<void> {
    const isLive = detail.checked;
    const previousState = this.liveState(question);
    // Ends here if the switch already matches the stored state. `!!` turns undefined into false,
    // so switching a suggestion off does nothing, and the code for suggestions below is reached
    // only when one is switched on.
    if (!!previousState === isLive) return;

    const isSuggestion = previousState === undefined;
    if (!isSuggestion) {
      // The callback lets the service patch this one row, so the list doesn't have to be loaded
      // again.
      await this.list.switchQuestion(question, isLive, (changes) => this.updateQuestion(question, changes));
      return;
    }

    const isAdded = await this.list.addSuggestion(question);
    if (isAdded) {
      // The club's other suggestions were added, too, but are still switched off. So the list is loaded again.
      await this.getRegistrationOptionsByTeamId();
    } else {
      // `registerOptions` hasn't changed, so no binding would move the switch back. It is
      // therefore reset directly on the element, here to off.
      target.checked = !isLive;
    }
  }

  private updateQuestion(
    { registrationOptionId }: RegistrationOption,
    changes: Partial<RegistrationOption>,
  ): void {
    // The row is found by its ID and not by object identity, because the list may have been
    // replaced since the question was rendered. Changed rows become new objects in a new array, so
    // the signal notices the update. A list that isn't loaded stays undefined.
    this.registerOptions.update((questions) =>
      questions?.map((question) =>
        question.registrationOptionId === registrationOptionId ? { ...question, ...changes } : question,
      ),
    );
  }

  /** Shows the new order immediately, and returns to the previous one if it can't be saved. */
  protected async reorderItems({ previousIndex, currentIndex }: CdkDragDrop<unknown>): Promise<void> {
    // Read once, so that `moveQuestion` applies the drop to the same segment even if it is called
    // after the user has changed to the other one.
    const segment = this.selectedSegment();
    // The drop indexes count visible rows, but the move has to be made in the complete list, so
    // both lists are passed on. It is a function of the list because `saveOrder` receives it as
    // well and can repeat the move on another list.
    const moveQuestion = (questions: readonly RegistrationOption[]) => {
      const visibleQuestions = filterRegistarOptions(questions, segment, 'ALL');
      return moveDroppedQuestion(questions, visibleQuestions, previousIndex, currentIndex);
    };
    // Kept for the rollback if the order can't be saved.
    const previousQuestions = this.registerOptions() ?? [];
    const reordered = moveQuestion(previousQuestions);
    // Without a result there is no move to show or save, so the list and `justDropped` stay
    // untouched.
    if (!reordered) return;

    this.justDropped = true;
    this.registerOptions.set(reordered.options);
    // Starts as false so that the `finally` block also restores the previous order if saving
    // throws. The error still reaches the caller.
    let savedQuestions: RegistrationOption[] | false = false;
    try {
      const saveOrder = () => this.list.saveOrder(reordered, moveQuestion);
      savedQuestions = await this.loader.withLoader(saveOrder, undefined, { spinner: 'bubbles' });
    } finally {
      // After a successful save, the list returned by the service replaces the one shown
      // provisionally.
      this.registerOptions.set(savedQuestions || previousQuestions);
      this.justDropped = false;
    }
  }

  /** Edits a question, or creates a new one if there is none. */
  protected async addQuestions(theRegOption?: RegistrationOption): Promise<void> {
    const isEndOfDragging = this.justDropped;
    if (isEndOfDragging) return;

    const isPrivacyNotice = this.selectedSegment() === 'Privacy notice';
    // The tag is written with a capital N, unlike the name of the segment, so the two strings
    // aren't interchangeable.
    const tag = isPrivacyNotice ? 'Privacy Notice' : undefined;
    const inputs = { theRegOption, tag, currentClub: this.currentClub() };
    // A tap next to the panel doesn't close it, so unsaved input isn't lost by accident.
    const modalOptions = { ...sidePanel, backdropDismiss: false };
    const result = await this.modals.open(regQuestionEditor, inputs, modalOptions);
    // Any result except "cancel" loads the list again, including undefined when the modal closes
    // without a result.
    if (result !== 'cancel') {
      await this.getRegistrationOptionsByTeamId();
    }
  }

  /** Opens the menu of the list. */
  protected async showAction(tap: Event): Promise<void> {
    const toggleLabel = this.showToggleBtn() ? 'regForms.hideLive' : 'regForms.showLive';
    const options = [
      { value: 'add', label: 'regForms.addQuestion', icon: 'add-outline' },
      { value: 'toggleLive', label: toggleLabel, icon: 'toggle-outline' },
    ];
    // If the menu is closed without a choice, neither branch below applies and nothing happens.
    const choice = await this.modals.open(optionMenu, { options }, { openedBy: tap });
    if (choice === 'add') {
      await this.addQuestions();
    }
    if (choice === 'toggleLive') {
      this.toggleLive();
    }
  }

  protected async preview(tap: Event): Promise<void> {
    const isPrivacyNotice = this.selectedSegment() === 'Privacy notice';
    await this.previews.choosePreview(tap, isPrivacyNotice);
  }

  protected async needHelp(): Promise<void> {
    const choice = await this.alerts.ask('regForms.help.header', 'regForms.help.message', {
      chat: 'regForms.help.chat',
      feedback: 'regForms.help.feedback',
    });
    if (choice === 'feedback') {
      await this.modals.open(needHelp, { fromPage: 'payments' });
    }
    if (choice === 'chat') {
      // This modal is closed first, so it doesn't remain on top of the support page.
      await this.close();
      await this.pageOpener.open({ funcName: 'support' });
    }
  }
}
