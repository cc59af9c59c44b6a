import { Component, inject, input, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { TranslatePipe } from '@ngx-translate/core';
import { UserCheckService } from '../data/user-check.service';
import type { PasswordProof } from '../sign-up.screens';

/** Asks for the password of an account that has one. */
@Component({
  selector: 'app-email-password',
  imports: [ionic, FormsModule, TranslatePipe, VimblyHeaderComponent],
  templateUrl: './email-password.page.html',
  styleUrl: './team-code.page.css',
})
export class EmailPasswordPage extends ModalScreen<PasswordProof> {
  private readonly users = inject(UserCheckService);

  readonly email = input.required<string>();
  readonly userAccountId = input.required<number>();
  /** Said above the field when it is somebody else’s password. */
  readonly why = input('');

  protected readonly password = signal('');
  protected readonly check = new Task(async () => {
    const password = this.password();
    await this.close({ ...(await this.users.checkPassword(this.userAccountId(), password)), password });
  });
}
