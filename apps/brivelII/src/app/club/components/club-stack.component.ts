import { Component, inject, viewChild } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { ionic } from '@app/shared/ionic';
import { IonNav } from '@ionic/angular/ion-nav';
import { skip } from 'rxjs';
import { HomeClubComponent } from '../pages/home-club.page';

/**
 * The club's page, and the stack on which other pages open above it. `TeamPagesService` finds this stack by its class
 * "clubBase".
 */
@Component({
  selector: 'app-club-stack',
  imports: [ionic],
  template: '<ion-nav class="clubBase" [root]="rootPage" [rootParams]="rootParams" />',
})
export class ClubStackComponent {
  private readonly stack = viewChild.required(IonNav);

  protected readonly rootPage = HomeClubComponent;
  protected readonly rootParams = { firstRender: true };

  constructor() {
    // After a switch to another club, close the open pages, because they belong to the previous club.
    inject(ClubService)
      .currentClubChanges.pipe(skip(1), takeUntilDestroyed())
      .subscribe(() => void this.closePages());
  }

  private async closePages(): Promise<void> {
    const hasOpenPages = await this.stack().canGoBack();
    if (hasOpenPages) {
      await this.stack().popToRoot({ animated: false });
    }
  }
}
