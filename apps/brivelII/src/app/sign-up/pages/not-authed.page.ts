import { Component } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/** Shown in the calendar that other sites embed, when nobody is signed in there. */
@Component({
  selector: 'app-not-authed',
  imports: [ionic, TranslatePipe],
  templateUrl: './not-authed.page.html',
  styleUrl: './not-authed.page.css',
})
export class NotAuthedPage {
  refresh(): void {
    location.reload();
  }
}
