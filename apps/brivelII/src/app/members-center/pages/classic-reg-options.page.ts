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
  private readonly ros = inject(ClubRegistrationOptionsService);

  readonly clubRegistrationOptions = input.required<RegistrationOption[]>();
  readonly currentClub = input.required<ClubRecord>();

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
  protected readonly lists = computed(() => [
    { list: 'main' as const, questions: this.regOptionsNotPrivacy() },
    ...(this.brivelQuestions() ? [] : [{ list: 'privacy' as const, questions: this.privacyOptions() }]),
  ]);
  /** Whether each list shows the switches for its questions. */
  protected readonly showsSwitches = signal<Record<ListName, boolean>>({ main: false, privacy: false });

  protected readonly sectionOf = ({ tag }: RegistrationOption) => translateSectionTitle(tag, this.language);

  protected questionDetails({ clubOption }: RegistrationOption, index: number): string {
    if (!clubOption) return '';
    const text = (key: string) => this.language.text(`regForms.${key}`);
    const { required, ageGroup, requiresGuardian, isLive, contactLabelIds } = clubOption;
    const marks = [
      ...(required ? [text('marks.required')] : []),
      text(`groups.${ageGroup}`),
      ...(requiresGuardian ? [text('marks.guardian')] : []),
      text(`marks.${isLive ? 'live' : 'notLive'}`),
      ...(contactLabelIds?.length ? [text('marks.sections')] : []),
    ];
    return `${index + 1}: ${marks.join(' · ')}`;
  }

  protected toggleMakeLive(list: ListName): void {
    this.showsSwitches.update((switching) => ({ ...switching, [list]: !switching[list] }));
  }

  protected readonly makeAllLive = new Task(async () => {
    const isOff = (question: RegistrationOption) => this.liveState(question) === false;
    await this.list.switchAllOn(this.regOptionsNotPrivacy().filter(isOff), (id, changed) =>
      this.updateQuestion(id, changed),
    );
  });

  protected readonly liveState = (question: RegistrationOption) =>
    this.list.liveState(question, this.currentClub());

  protected async makeLive(question: RegistrationOption, isLive: boolean): Promise<void> {
    if (this.liveState(question) === isLive) return;
    await this.list.switchQuestion(question, isLive, (changed) =>
      this.updateQuestion(question.registrationOptionId, changed),
    );
  }

  private updateQuestion(id: number, changed: Partial<RegistrationOption>): void {
    this.questions.update((options) =>
      options.map((one) => (one.registrationOptionId === id ? { ...one, ...changed } : one)),
    );
  }

  protected async doMainListReorder(drop: CdkDragDrop<unknown>, list: ListName): Promise<void> {
    const segment = list === 'main' ? 'Registration Form' : 'Privacy notice';
    const place = (options: readonly RegistrationOption[]) =>
      moveDroppedQuestion(
        options,
        filterRegistarOptions(options, segment, 'ALL'),
        drop.previousIndex,
        drop.currentIndex,
      );
    const before = this.questions();
    const placed = place(before);
    if (!placed) return;

    this.questions.set(placed.options);
    this.questions.set((await this.list.saveOrder(placed, place)) || before);
  }

  /** Edits a question, or creates a new one if there is none. */
  protected async editQuestion(theRegOption?: RegistrationOption): Promise<void> {
    const currentClub = this.currentClub();
    const isProduct = this.adminView();
    const inputs = { theRegOption, currentClub };
    const clubRegistrationOptionsLength = this.questions().length;
    const look = { cssClass: 'modal-fullscreen-center', backdropDismiss: false };
    // Only the new editor can save questions for all clubs.
    const closed = isProduct
      ? await this.modals.open(regQuestionEditor, inputs, look)
      : await this.modals.open(regQuestionBuilder, { ...inputs, clubRegistrationOptionsLength }, look);
    if (closed === 'cancel') return;

    const options = isProduct
      ? await this.ros.getBrivelOptions(true)
      : await this.ros.getClubRegistrationOptions(currentClub, true);
    if (options) {
      this.questions.set(options);
    }
  }

  protected async previewPrivacy(): Promise<void> {
    await this.previews.previewForm({ viewAs: 'PRIVACY', justLive: false });
  }

  protected explainWhy(key: string): Promise<void> {
    return this.alerts.showMessage(undefined, `regForms.explainWhy.${key}`);
  }
}
