import { Component, computed, inject, input, output, viewChild } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import type { ClubRecord } from '@common/wire/session';
import { IonContent } from '@ionic/angular/ion-content';
import { TranslatePipe } from '@ngx-translate/core';
import { sectionName } from '../data/section-name';
import type { BegunAnswers } from '../data/unsent-answers';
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
  readonly begun = input<BegunAnswers>();
  /** Emits when the answers to all sections are saved. */
  readonly completed = output();
  readonly closed = output();

  readonly slides = viewChild(QuestionnaireSlidesComponent);
  private readonly content = viewChild(IonContent);
  protected readonly hasRequired = computed(() =>
    this.registerOptions()[this.slides()?.currentIndex() ?? 0]?.questions.some(
      ({ clubOption }) => clubOption?.required,
    ),
  );

  protected readonly next = new Task(async () => {
    const slides = this.slides();
    if (!slides) return;
    const isLast = slides.currentIndex() === slides.totalSlides() - 1;
    if (!(await (isLast ? slides.save() : slides.goNext()))) return;
    if (isLast) {
      this.completed.emit();
    } else {
      void this.content()?.scrollToTop();
    }
  });

  protected title(index: number): string {
    return sectionName(this.registerOptions()[index]?.title ?? '', this.language);
  }

  /** Returns to the previous section. Returns false if this is the first one. */
  back(): boolean {
    if (!this.slides()?.currentIndex()) return false;
    this.slides()?.goBack();
    void this.content()?.scrollToTop();
    return true;
  }

  /** Changes the section without saving. Only previews do this. */
  protected turn(by: number): void {
    const slides = this.slides();
    slides?.setCurrentSlide(slides.currentIndex() + by);
    void this.content()?.scrollToTop();
  }

  /** A click on a disabled button only reaches the toolbar. It then shows which answers are missing. */
  protected showMissing(): void {
    if (this.slides()?.isButtonDisbaled()) {
      this.slides()?.showMissing();
    }
  }
}
