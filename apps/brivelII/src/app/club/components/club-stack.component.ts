import { Component } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { HomeClubComponent } from '../pages/home-club.page';

/** The club's page with the pages that open on it. Others find it by its class to open theirs. */
@Component({
  selector: 'app-club-stack',
  imports: [ionic],
  template: '<ion-nav class="clubBase" [root]="rootPage" [rootParams]="rootParams" />',
})
export class ClubStackComponent {
  protected readonly rootPage = HomeClubComponent;
  protected readonly rootParams = { firstRender: true };
}
