/*
 * Shows the achievements as they arrive from their service, and opens a second modal with the
 * options for the one that was tapped. The answer decides whether the person goes to the
 * achievement's page or reads its help. Either way, this modal closes first.
 */
import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { type Achievement, AchievementsService } from '../data/achievements.service';
import { GotoPageService } from '../data/goto-page.service';
import { achievementOptions } from '../home.screens';

/** Shows what an administrator has done with the app so far, as a collection of badges. */
@Component({
  selector: 'app-achievements',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './achievements.page.html',
  styleUrl: './achievements.page.css',
})
export class AchievementsComponent extends ModalScreen<void> {
  private readonly pageOpener = inject(GotoPageService);
  private readonly tutorials = inject(TutorialOpenerService);
  private readonly modals = inject(ModalService);

  /**
   * The empty list stands in until the service emits, so the template can always loop over it.
   */
  protected readonly achievements = toSignal(inject(AchievementsService).achievements, { initialValue: [] });

  protected async showOptions(event: Event, { type, link, helpPage }: Achievement): Promise<void> {
    const choice = await this.modals.open(achievementOptions, { type }, { openedBy: event });
    // Closing the options without a choice leaves the collection open.
    if (!choice) return;

    // Wait until this modal has gone, because it would cover what opens next.
    await this.close();
    if (choice === 'takeMe') {
      await this.pageOpener.open(link);
    } else {
      // Only the object form of the choice is left here, so `learn` holds the topic.
      await this.tutorials.openTutorial(helpPage, choice.learn);
    }
  }
}
