/*
 * Edits one question in a modal, with a preview that follows the input. The state of the question,
 * saving and deleting come from `QuestionEditing`; this class adds the case of a suggestion that
 * the club can take over. Whether the question is new, a suggestion or already used by the club
 * decides on the title and on which buttons appear. The page passes itself to the fields component
 * as `editor`, so fields, preview and buttons work on the same state.
 */
import { Component, computed, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { RegQuestionComponent } from '@app/shared/components/reg-question.component';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { TranslatePipe } from '@ngx-translate/core';
import { QuestionFieldsComponent } from '../components/question-fields.component';
import { QuestionEditing } from '../data/question-editing';

/** Edits a question of the old form, with a preview above it. */
@Component({
  selector: 'app-reg-question-builder',
  imports: [ionic, ModalHeadComponent, QuestionFieldsComponent, RegQuestionComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'regForms.' + title() | translate">
      @if (showSave()) {
        <ion-buttons slot="end">
          <ion-button
            [disabled]="!unsavedChanges() || !canBeSaved() || save.running()"
            (click)="save.run()"
            >{{ 'Save' | translate }}</ion-button
          >
        </ion-buttons>
      }
    </app-modal-head>
    <ion-content>
      <h2 class="head">{{ 'regForms.previewIt' | translate }}</h2>
      <app-reg-question class="card" [question]="previewedQuestion()" [currentClub]="currentClub()" />
      <h2 class="head">{{ 'regForms.questionBuilder' | translate }}</h2>
      @if (isNew()) {
        <p class="soft">{{ 'regForms.count' | translate: { count: clubRegistrationOptionsLength() } }}</p>
      }
      <app-question-fields [editor]="this" />
      @if (brivelQuestion()) {
        <ion-button expand="block" [disabled]="addSuggestion.running()" (click)="addSuggestion.run()">{{
          'regForms.takeOver' | translate
        }}</ion-button>
      } @else if (!isNew()) {
        <ion-button fill="clear" color="danger" [disabled]="delete.running()" (click)="delete.run()">
          <ion-icon slot="start" name="trash-outline" />{{ 'regForms.delete' | translate }}
        </ion-button>
      }
    </ion-content>
  `,
})
export class RegQuestionBuilder extends QuestionEditing {
  /** The number of questions that the club has. */
  readonly clubRegistrationOptionsLength = input(0);

  /** True if the question is only a suggestion that the club doesn't use yet. */
  protected readonly brivelQuestion = computed(() => {
    // A set `dravoVoucherId` counts as use by the club, too. Such a question can be saved and
    // deleted like the club's own and isn't offered for taking over.
    const isUsedByClub = this.isClubQuestion() || !!this.clubSettings().dravoVoucherId;
    return !this.isNew() && !isUsedByClub;
  });
  /**
   * A suggestion can't be saved, only taken over with the button below the fields.
   */
  protected readonly showSave = computed(() => !this.brivelQuestion());
  /**
   * Returns only the end of a translation key; the template puts `regForms.` in front of it.
   */
  protected readonly title = computed(() => {
    if (this.brivelQuestion()) return 'suggestedQuestion';
    return this.isNew() ? 'newQuestion' : 'editQuestion';
  });

  /** Adds the suggestion to the questions of the club. */
  protected readonly addSuggestion = new Task(async () => {
    // Only the ID, `required` and `ageGroup` are sent when a suggestion is taken over. Changes to
    // other settings aren't part of this request.
    const { required, ageGroup } = this.clubSettings();
    const { registrationOptionId } = this.question();
    const isAdded = await this.registrationOptions.linkRegistrationOption(
      registrationOptionId,
      required,
      ageGroup,
    );
    // If the suggestion couldn't be added, the modal stays open with its input, and the button can
    // be used again.
    if (isAdded) {
      await this.close('changes');
    }
  });
}
