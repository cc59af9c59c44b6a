import { Component, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonCard } from '@ionic/angular/ion-card';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { brushOutline } from 'ionicons/icons';
import { GotoPageService, type PageLink } from '../data/goto-page.service';

/** The first steps for who has just made a club. */
@Component({
  selector: 'app-welcome-card',
  imports: [IonButton, IonCard, IonIcon, IonItem, IonLabel, TranslatePipe],
  templateUrl: './welcome-card.component.html',
  styleUrl: './welcome-card.component.css',
})
export class WelcomeCardComponent {
  private readonly goto = inject(GotoPageService);

  private readonly share: PageLink = { funcName: 'shareClub' };
  private readonly design: PageLink = { funcName: 'appDesign' };
  protected readonly canShare = this.goto.leads(this.share);
  protected readonly canCustomise = this.goto.leads(this.design);

  constructor() {
    addIcons({ brushOutline });
  }

  protected async shareClubLink(): Promise<void> {
    await this.goto.open(this.share);
  }

  protected async customise(): Promise<void> {
    await this.goto.open(this.design);
  }
}
