/*
 * Shows a club's registration questions as sortable lists whose entries can be switched on, edited
 * and previewed. The `questions` signal holds a local copy of the input, and the lists, the
 * suggestion check and the admin view are computed from it. Switching and reordering go through
 * `QuestionListService` and write their results back into that signal, so the lists follow by
 * themselves. Editing works differently: after the modal closes, the questions are loaded again
 * and replace the local copy.
 */
import { CdkDrag, type CdkDragDrop, CdkDragPreview, CdkDropList } from '@angular/cdk/drag-drop';
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { translateSectionTitle } from '@app/registration/data/section-name';
import { DragGripComponent } from '@app/shared/components/drag-grip.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import { isTemplateClub } from '@common/registration-options';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { FormPreviewService } from '../data/form-preview.service';
import { filterRegistarOptions, moveDroppedQuestion } from '../data/form-questions';
import { QuestionListService } from '../data/question-list.service';
import { regQuestionBuilder, regQuestionEditor } from '../reg-forms.screens';

/**
 * The two names serve as keys of `showsSwitches` and decide which segment a drop belongs to.
 */
type ListName = 'main' | 'privacy';

/** The questions of a club that still uses the old form, followed by its privacy notices. */
@Component({
  selector: 'app-classic-reg-options',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkDrag,
    DragGripComponent,
    CdkDragPreview,
    CdkDropList,
    SafePipe,
    TranslatePipe,
  ],
  templateUrl: './classic-reg-options.page.html',
  styleUrl: './reg-options-list.page.css',
})
export class ClassicRegOptionsPage extends ModalScreen<void> {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly list = inject(QuestionListService);
  private readonly modals = inject(ModalService);
  private readonly previews = inject(FormPreviewService);
  private readonly registrationOptions = inject(ClubRegistrationOptionsService);

  readonly clubRegistrationOptions = input.required<RegistrationOption[]>();
  readonly currentClub = input.required<ClubRecord>();

  /**
   * A writable copy of the input. Local changes appear at once, but a new input value replaces the
   * copy and with it these changes.
   */
  private readonly questions = linkedSignal(() => this.clubRegistrationOptions());
  private readonly regOptionsNotPrivacy = computed(() =>
    filterRegistarOptions(this.questions(), 'Registration Form', 'ALL'),
  );
  private readonly privacyOptions = computed(() =>
    filterRegistarOptions(this.questions(), 'Privacy notice', 'ALL'),
  );
  /** True if the club has no questions of its own, but only suggestions. Then it has no privacy notices, either. */
  protected readonly brivelQuestions = computed(
    () => !!this.questions().length && this.questions().every(({ clubOption }) => !clubOption),
  );
  /** True in Brivel's own club, where the suggestions for all clubs are edited. */
  protected readonly adminView = computed(() => this.brivelQuestions() && isTemplateClub(this.currentClub()));
  /**
   * Each entry carries its list name, so that the template can pass it on to `toggleMakeLive` and
   * `doMainListReorder`.
   */
  protected readonly lists = computed(() => {
    const mainList = { list: 'main' as const, questions: this.regOptionsNotPrivacy() };
    const privacyList = { list: 'privacy' as const, questions: this.privacyOptions() };
    return this.brivelQuestions() ? [mainList] : [mainList, privacyList];
  });
  /** Whether each list shows the switches for its questions. */
  protected readonly showsSwitches = signal<Record<ListName, boolean>>({ main: false, privacy: false });

  protected readonly sectionOf = ({ tag }: RegistrationOption) => translateSectionTitle(tag, this.language);

  /** The settings of a question as text, such as "3: Required · Adults · On". */
  protected questionDetails({ clubOption }: RegistrationOption, index: number): string {
    // A suggestion without a `clubOption` has no club settings to describe.
    if (!clubOption) return '';

    const { required, ageGroup, requiresGuardian, isLive, contactLabelIds } = clubOption;
    // The order here is the order in the text. Settings that don't apply give an empty entry,
    // which the filter below removes before translation, so no double separators appear.
    const keys = [
      required ? 'marks.required' : '',
      `groups.${ageGroup}`,
      requiresGuardian ? 'marks.guardian' : '',
      isLive ? 'marks.live' : 'marks.notLive',
      contactLabelIds?.length ? 'marks.sections' : '',
    ];
    const details = keys.filter(Boolean).map((key) => this.language.text(`regForms.${key}`));
    // The index counts from 0 but people count from 1, so index 2 is shown as "3:".
    return `${index + 1}: ${details.join(' · ')}`;
  }

  /**
   * Copies the record instead of changing it, because a signal only notifies its readers when it
   * gets a new object.
   */
  protected toggleMakeLive(list: ListName): void {
    this.showsSwitches.update((showsSwitches) => ({ ...showsSwitches, [list]: !showsSwitches[list] }));
  }

  protected readonly makeAllLive = new Task(async () => {
    // Compares with `false` strictly, so a question is only included if its state is really "off".
    // Privacy notices aren't in this list and keep their state.
    const switchedOffQuestions = this.regOptionsNotPrivacy().filter(
      (question) => this.liveState(question) === false,
    );
    await this.list.switchAllOn(switchedOffQuestions, (id, changes) => this.updateQuestion(id, changes));
  });

  protected readonly liveState = (question: RegistrationOption) =>
    this.list.isSwitchedOn(question, this.currentClub());

  /**
   * Does nothing if the question already has the requested state, so a repeated event from the
   * switch causes no request.
   */
  protected async makeLive(question: RegistrationOption, isLive: boolean): Promise<void> {
    if (this.liveState(question) === isLive) return;

    // The callback finds the question by its ID, because `updateQuestion` replaces question
    // objects and an old reference would no longer match.
    const { registrationOptionId } = question;
    await this.list.switchQuestion(question, isLive, (changes) =>
      this.updateQuestion(registrationOptionId, changes),
    );
  }

  /**
   * Merges the changes into a new object for the matching question. The others keep their
   * identity, and an unknown ID changes nothing.
   */
  private updateQuestion(id: number, changes: Partial<RegistrationOption>): void {
    this.questions.update((questions) =>
      questions.map((question) =>
        question.registrationOptionId === id ? { ...question, ...changes } : question,
      ),
    );
  }

  /** Shows the new order of a list immediately, and returns to the previous one if it can't be saved. */
  protected async doMainListReorder(drop: CdkDragDrop<unknown>, list: ListName): Promise<void> {
    const segment = list === 'main' ? 'Registration Form' : 'Privacy notice';
    // The drop indexes count only the questions of one list, so they have to be resolved against
    // the same filtered list before the full list can be reordered. This is a function because
    // `saveOrder` needs it as well, to apply the move to questions that it passes in.
    const moveQuestion = (questions: readonly RegistrationOption[]) => {
      const visibleQuestions = filterRegistarOptions(questions, segment, 'ALL');
      return moveDroppedQuestion(questions, visibleQuestions, drop.previousIndex, drop.currentIndex);
    };
    // Has to be read before the new order is set, because it is the state to return to if saving
    // fails.
    const previousQuestions = this.questions();
    const reordered = moveQuestion(previousQuestions);
    // Without a result there is nothing to show or save.
    if (!reordered) return;

    this.questions.set(reordered.options);
    const savedQuestions = await this.list.saveOrder(reordered, moveQuestion);
    this.questions.set(savedQuestions || previousQuestions);
  }

  /** Edits a question, or creates a new one if there is none. */
  protected async editQuestion(theRegOption?: RegistrationOption): Promise<void> {
    // Read once, so that the editor and the later reload use the same club even if the input
    // changes while the modal is open.
    const currentClub = this.currentClub();
    const inputs = { theRegOption, currentClub };
    const modalOptions = { cssClass: 'modal-fullscreen-center', backdropDismiss: false };
    const clubRegistrationOptionsLength = this.questions().length;
    // Only the new editor can save questions for all clubs.
    const editsAllClubs = this.adminView();
    const result = editsAllClubs
      ? await this.modals.open(regQuestionEditor, inputs, modalOptions)
      : await this.modals.open(
          regQuestionBuilder,
          { ...inputs, clubRegistrationOptionsLength },
          modalOptions,
        );
    // Only this result skips the reload. Any other way of closing the editor loads the questions
    // again, even if nothing was changed.
    if (result === 'cancel') return;

    // Uses the choice made before the editor was opened, so that the reloaded questions are of the
    // same kind as the edited ones.
    const questions = editsAllClubs
      ? await this.registrationOptions.reloadBrivelOptions()
      : await this.registrationOptions.reloadClubRegistrationOptions(currentClub);
    // If the reload returns nothing, the questions shown so far stay in place.
    if (questions) {
      this.questions.set(questions);
    }
  }

  protected async previewPrivacy(): Promise<void> {
    await this.previews.previewForm({ viewAs: 'PRIVACY', justLive: false });
  }

  protected explainWhy(key: string): Promise<void> {
    return this.alerts.showMessage(undefined, `regForms.explainWhy.${key}`);
  }
}
