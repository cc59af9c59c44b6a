import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { AchievementOptionsComponent } from '../components/achievement-options.component';
import { type Achievement, AchievementsService } from '../data/achievements.service';
import { GotoPageService } from '../data/goto-page.service';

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
  private readonly popovers = inject(PopoverController);

  protected readonly achievements = toSignal(inject(AchievementsService).achievements, { initialValue: [] });

  protected async showOptions(event: Event, { type, link, helpPage }: Achievement): Promise<void> {
    const popover = await this.popovers.create({
      component: AchievementOptionsComponent,
      componentProps: { type },
      event,
    });
    await popover.present();
    const { data: choice, role: helpTopic = '' } = await popover.onDidDismiss<'takeMe' | 'learnMore'>();
    if (!choice) return;

    await this.close();
    if (choice === 'takeMe') {
      await this.pageOpener.open(link);
    } else {
      await this.tutorials.openTutorial(helpPage, helpTopic);
    }
  }
}
