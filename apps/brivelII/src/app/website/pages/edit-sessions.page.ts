import { Component, inject, input, linkedSignal, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactLabel, TrainingTime } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { EntryToolsComponent } from '../components/entry-tools.component';

const weekdays = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'] as const;

interface SessionForm extends TrainingTime {
  /** The position in the list of sessions. A new session comes at the end. */
  sessionId: number;
  showEndTime: boolean;
}

/** Edits a team's training times for its page on the website. */
@Component({
  selector: 'app-edit-sessions',
  imports: [ionic, ModalHeadComponent, EntryToolsComponent, TranslatePipe],
  templateUrl: './edit-sessions.page.html',
  styles: `
    li {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      min-block-size: 64px;
      padding: var(--space-2) 0 var(--space-2) var(--space-4);
    }
    li > span {
      flex: 1;
      min-inline-size: 0;
    }
    .pair {
      display: grid;
      grid-template-columns: 1fr 1fr;
      gap: var(--space-3);
    }
  `,
})
export class EditSessionsComponent extends ModalScreen<{
  hasChanges: boolean;
  trainingTimes: TrainingTime[];
}> {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);

  /** The team whose training times are edited. */
  readonly data = input.required<ContactLabel>();

  protected readonly weekdays = weekdays;
  protected readonly sessions = linkedSignal(() => this.data().sitesData?.teamPage?.trainingTimes ?? []);
  protected readonly form = signal<SessionForm | undefined>(undefined);
  /** The session as it was when its form was opened, to notice changes. */
  private formWhenOpened?: SessionForm;
  private hasChanges = false;

  /** The back button first closes the form of a single session. */
  protected override async canLeave(): Promise<boolean> {
    if (!this.form()) return true;
    await this.leaveForm();
    return false;
  }

  protected async leaveForm(): Promise<void> {
    if (this.form() === this.formWhenOpened || (await this.alerts.confirmDiscard())) {
      this.form.set(undefined);
    }
  }

  protected override hasUnsaved(): boolean {
    return this.hasChanges;
  }

  protected override resultOnDismiss() {
    return { hasChanges: this.hasChanges, trainingTimes: this.sessions() };
  }

  /** For example "Tuesday 19:00-20:30 | Main pitch" */
  protected describeSession({ dayOfWeek, time, endTime, venue }: TrainingTime): string {
    const day = dayOfWeek && this.language.text(`website.sessions.${dayOfWeek}`);
    const times = time && (endTime ? `${time}-${endTime}` : `@${time}`);
    return [day, times, venue && `| ${venue}`].filter(Boolean).join(' ');
  }

  protected createSession(): void {
    const empty = { sessionName: '', dayOfWeek: '', time: '', endTime: '', venue: '' };
    this.openForm({ ...empty, sessionId: this.sessions().length, showEndTime: false });
  }

  protected editSession(sessionId: number): void {
    const session = this.sessions()[sessionId];
    if (session) {
      this.openForm({ ...session, sessionId, showEndTime: !!session.endTime });
    }
  }

  private openForm(form: SessionForm): void {
    this.formWhenOpened = form;
    this.form.set(form);
  }

  protected type(changes: Partial<SessionForm>): void {
    this.form.update((form) => form && { ...form, ...changes });
  }

  protected submitBtn({ sessionId, showEndTime, endTime, ...session }: SessionForm): void {
    const entry = { ...session, ...(showEndTime && endTime && { endTime }) };
    this.changeSessions((all) => [...all.slice(0, sessionId), entry, ...all.slice(sessionId + 1)]);
    this.form.set(undefined);
  }

  protected deleteSession(sessionId: number): void {
    this.changeSessions((all) => all.filter((_, at) => at !== sessionId));
  }

  protected closeWithSessions(): Promise<void> {
    return this.close(this.resultOnDismiss());
  }

  private changeSessions(change: (all: TrainingTime[]) => TrainingTime[]): void {
    this.sessions.update(change);
    this.hasChanges = true;
  }
}
