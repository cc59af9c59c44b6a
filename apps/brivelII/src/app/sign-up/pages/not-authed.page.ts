import { Component } from '@angular/core';
import { IonCard } from '@ionic/angular/ion-card';
import { IonContent } from '@ionic/angular/ion-content';
import { TranslatePipe } from '@ngx-translate/core';

/** Shown in the calendar that other sites embed, when nobody is signed in there. */
@Component({
  selector: 'app-not-authed',
  imports: [IonCard, IonContent, TranslatePipe],
  templateUrl: './not-authed.page.html',
  styleUrl: './not-authed.page.css',
})
export class NotAuthedPage {
  refresh(): void {
    location.reload();
  }
}
