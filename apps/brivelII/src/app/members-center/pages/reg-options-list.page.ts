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
  private readonly ros = inject(ClubRegistrationOptionsService);

  readonly currentClub = input.required<ClubRecord>();

  protected readonly segments = ['Registration Form', 'Privacy notice'] as const;
  protected readonly listFilters = ageGroups;
  protected readonly selectedSegment = signal<FormSegment>('Registration Form');
  protected readonly activeFilter = signal<RegistrationAgeGroup>('ALL');
  /** The club's questions. Undefined until they are loaded. */
  protected readonly registerOptions = signal<RegistrationOption[] | undefined>(undefined);
  protected readonly hasFailed = signal(false);
  protected readonly filteredRegisterQuestions = computed(() => {
    const known = this.registerOptions();
    return known && filterRegistarOptions(known, this.selectedSegment(), this.activeFilter());
  });
  /** Questions can't be moved in a filtered list. */
  protected readonly canReorder = computed(
    () => this.activeFilter() === 'ALL' || this.selectedSegment() === 'Privacy notice',
  );
  protected readonly showToggleBtn = signal(false);
  private justDropped = false;

  ngOnInit(): void {
    void this.getRegistrationOptionsByTeamId();
  }

  protected async getRegistrationOptionsByTeamId(): Promise<void> {
    this.hasFailed.set(false);
    const options = await this.ros.getClubRegistrationOptions(this.currentClub(), true);
    if (options) {
      this.registerOptions.set(options);
    } else {
      this.hasFailed.set(!this.registerOptions());
    }
  }

  protected segmentChanged(segment: unknown): void {
    this.selectedSegment.set(segment as FormSegment);
  }

  protected addFilter(group: RegistrationAgeGroup): void {
    this.activeFilter.set(group);
  }

  protected toggleLive(): void {
    this.showToggleBtn.update((shown) => !shown);
  }

  protected headingOf({ tag, type }: RegistrationOption): string {
    return [translateSectionTitle(tag, this.language), this.language.text(`regForms.types.${type}`)].join(
      ' · ',
    );
  }

  protected titleOf({ title, description }: RegistrationOption): string {
    return title.length < 5 ? [title, markupToLine(description)].filter(Boolean).join(' ') : title;
  }

  protected questionDetails({ clubOption, newRegistrations }: RegistrationOption): string {
    if (!clubOption) return this.language.text('regForms.marks.suggestion');
    const { ageGroup, required, requiresGuardian, contactLabelIds } = clubOption;
    const mark = (name: string, isShown: unknown) =>
      isShown ? [this.language.text(`regForms.marks.${name}`)] : [];
    return [
      this.language.text(`regForms.groups.${ageGroup}`),
      ...mark('required', required),
      ...mark('guardian', requiresGuardian),
      ...mark('newMembers', newRegistrations),
      ...mark('sections', contactLabelIds?.length),
    ].join(' · ');
  }

  protected readonly liveState = (option: RegistrationOption) =>
    this.list.liveState(option, this.currentClub());

  protected async makeLive(
    option: RegistrationOption,
    { detail: { checked: isLive }, target }: ToggleCustomEvent,
  ): Promise<void> {
    if (!!this.liveState(option) === isLive) return;
    const { registrationOptionId } = option;
    if (this.liveState(option) === undefined) {
      if (!(await this.list.addSuggestion(option))) {
        target.checked = !isLive;
        return;
      }
      // The club's other suggestions were added, too, but are still switched off. So the list is loaded again.
      return this.getRegistrationOptionsByTeamId();
    }
    await this.list.switchQuestion(option, isLive, (changed) =>
      this.registerOptions.update((options) =>
        options?.map((one) =>
          one.registrationOptionId === registrationOptionId ? { ...one, ...changed } : one,
        ),
      ),
    );
  }

  protected async reorderItems({ previousIndex, currentIndex }: CdkDragDrop<unknown>): Promise<void> {
    const segment = this.selectedSegment();
    const place = (options: readonly RegistrationOption[]) =>
      moveDroppedQuestion(
        options,
        filterRegistarOptions(options, segment, 'ALL'),
        previousIndex,
        currentIndex,
      );
    const before = this.registerOptions() ?? [];
    const placed = place(before);
    if (!placed) return;

    this.justDropped = true;
    this.registerOptions.set(placed.options);
    let saved: RegistrationOption[] | false = false;
    try {
      const work = () => this.list.saveOrder(placed, place);
      saved = await this.loader.withLoader(work, undefined, { spinner: 'bubbles' });
    } finally {
      this.registerOptions.set(saved || before);
      this.justDropped = false;
    }
  }

  /** Edits a question, or creates a new one if there is none. */
  protected async addQuestions(theRegOption?: RegistrationOption): Promise<void> {
    if (this.justDropped) return;
    const tag = this.selectedSegment() === 'Privacy notice' ? 'Privacy Notice' : undefined;
    const inputs = { theRegOption, tag, currentClub: this.currentClub() };
    const closed = await this.modals.open(regQuestionEditor, inputs, {
      ...sidePanel,
      backdropDismiss: false,
    });
    if (closed !== 'cancel') {
      await this.getRegistrationOptionsByTeamId();
    }
  }

  protected async showAction(at: Event): Promise<void> {
    const live = this.showToggleBtn() ? 'regForms.hideLive' : 'regForms.showLive';
    const options = [
      { value: 'add', label: 'regForms.addQuestion', icon: 'add-outline' },
      { value: 'toggleLive', label: live, icon: 'toggle-outline' },
    ];
    const choice = await this.modals.open(optionMenu, { options }, { openedBy: at });
    if (choice === 'add') {
      await this.addQuestions();
    }
    if (choice === 'toggleLive') {
      this.toggleLive();
    }
  }

  protected async preview(at: Event): Promise<void> {
    await this.previews.choosePreview(at, this.selectedSegment() === 'Privacy notice');
  }

  protected async needHelp(): Promise<void> {
    const way = await this.alerts.ask('regForms.help.header', 'regForms.help.message', {
      chat: 'regForms.help.chat',
      feedback: 'regForms.help.feedback',
    });
    if (way === 'feedback') {
      await this.modals.open(needHelp, { fromPage: 'payments' });
    }
    if (way !== 'chat') return;
    await this.close();
    await this.pageOpener.open({ funcName: 'support' });
  }
}
