import { Component, computed, inject, input, output, viewChild } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import type { ClubRecord } from '@common/wire/session';
import { IonContent } from '@ionic/angular/ion-content';
import { TranslatePipe } from '@ngx-translate/core';
import { translateSectionTitle } from '../data/section-name';
import type { UnsavedAnswers } from '../data/unsent-answers';
import { type QuestionnaireSection, QuestionnaireSlidesComponent } from './questionnaire-slides.component';
import { WearsClubDirective } from './wears-club.directive';

/** Shows a club's questions, one section at a time. */
@Component({
  selector: 'app-q2022',
  imports: [ionic, ClubCrestComponent, QuestionnaireSlidesComponent, TranslatePipe, WearsClubDirective],
  templateUrl: './q2022.component.html',
  styleUrl: './q2022.component.css',
})
export class Q2022Component {
  private readonly language = inject(LanguageService);

  readonly registerOptions = input.required<QuestionnaireSection[]>();
  readonly currentClub = input.required<ClubRecord>();
  readonly targetUserAccountId = input(0);
  readonly authorizingUserAccountId = input(0);
  readonly preview = input(false);
  readonly noClose = input(false);
  /** The first name of a child, if a parent answers for them. */
  readonly onBehalfOf = input('');
  readonly fullName = input('');
  readonly unsavedAnswers = input<UnsavedAnswers>();
  /** Emits when the answers to all sections are saved. */
  readonly completed = output();
  readonly closed = output();

  readonly slides = viewChild(QuestionnaireSlidesComponent);
  private readonly content = viewChild(IonContent);
  /** Whether the current section has questions that have to be answered. */
  protected readonly hasRequired = computed(() => {
    const sectionIndex = this.slides()?.currentIndex() ?? 0;
    const questions = this.registerOptions()[sectionIndex]?.questions;
    return questions?.some(({ clubOption }) => clubOption?.required);
  });

  protected readonly next = new Task(() => this.saveSection());

  /** Saves the answers of this section. Then opens the next section, or ends the questionnaire after the last one. */
  private async saveSection(): Promise<void> {
    const slides = this.slides();
    if (!slides) return;

    const isLastSection = slides.currentIndex() === slides.totalSlides() - 1;
    const isSaved = isLastSection ? await slides.save() : await slides.goNext();
    if (!isSaved) return;

    if (isLastSection) {
      this.completed.emit();
    } else {
      void this.content()?.scrollToTop();
    }
  }

  protected sectionTitle(index: number): string {
    const section = this.registerOptions()[index];
    return translateSectionTitle(section?.title ?? '', this.language);
  }

  /** Returns false if this is already the first section. */
  goToPreviousSection(): boolean {
    const isFirstSection = !this.slides()?.currentIndex();
    if (isFirstSection) return false;

    this.slides()?.goBack();
    void this.content()?.scrollToTop();
    return true;
  }

  /** Changes the section without saving. Only previews do this. */
  protected changeSection(offset: -1 | 1): void {
    const slides = this.slides();
    slides?.setCurrentSlide(slides.currentIndex() + offset);
    void this.content()?.scrollToTop();
  }

  /** A click on a disabled button only reaches the toolbar. It then shows which answers are missing. */
  protected showMissing(): void {
    if (this.slides()?.isButtonDisbaled()) {
      this.slides()?.showMissing();
    }
  }
}
