import { HttpClient, HttpErrorResponse } from '@angular/common/http';
import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { waitForProviderReply } from '@app/platform/data/provider-sign-in.service';
import { UserFacingError } from '@app/platform/data/user-facing-error';
import { WindowMessagesService } from '@app/platform/data/window-messages.service';
import { Environment } from '@common/environment';
import type { DriveFile } from '@common/wire/cloud-drive';
import { firstValueFrom, map, type Observable } from 'rxjs';

/** Loads files from a person's cloud drive. The requests go through a separate server, the companion. */
@Service()
export class CloudDriveService {
  private readonly http = inject(HttpClient);
  private readonly language = inject(LanguageService);
  private readonly messages = inject(WindowMessagesService);

  /** The access token. It is never stored, so people have to sign in again after a restart. */
  private accessToken = '';

  get isSignedIn(): boolean {
    return !!this.accessToken;
  }

  /**
   * Opens a window to sign in to the cloud drive. Returns false if the person cancels. Call it directly in a click
   * handler, because browsers block the window otherwise.
   */
  async signIn(): Promise<boolean> {
    const state = crypto.randomUUID();
    const popup = open(`${Environment.cloudDrive}?state=${state}`, 'drive', 'popup,width=480,height=680');
    const answers = [this.answerFromAppLink(state)];
    if (popup) {
      answers.push(waitForProviderReply(popup));
    }
    const answer = await Promise.race(answers).catch(() => undefined);
    if (answer?.get('state') === state) {
      this.accessToken = answer.get('token') ?? '';
    }
    return this.isSignedIn;
  }

  /** On a phone, the sign-in page opens the app with a link. The app then sends the token as a message to its own window. */
  private answerFromAppLink(state: string): Promise<URLSearchParams> {
    const messages = this.messages.objectsFrom<{ token?: string }>(location.origin, () => window);
    return firstValueFrom(messages.pipe(map(({ token = '' }) => new URLSearchParams({ token, state }))));
  }

  async loadFileList(): Promise<DriveFile[]> {
    const request = this.http.post<{ files: DriveFile[] } | string>(`${Environment.cloudDrive}/list`, {
      token: this.accessToken,
    });
    const answer = await this.waitForAnswer(request);
    const isRefused = typeof answer === 'string';
    if (isRefused) throw this.signOutAfterRefusal();
    return answer.files;
  }

  async downloadFile({ id, name, type }: DriveFile): Promise<File> {
    const request = this.http.post(
      `${Environment.cloudDrive}/file`,
      { token: this.accessToken, id },
      { responseType: 'blob' },
    );
    const content = await this.waitForAnswer(request);
    const isErrorPage = content.type && !content.type.startsWith(type);
    if (isErrorPage) throw this.signOutAfterRefusal();
    return new File([content], name, { type });
  }

  private async waitForAnswer<Answer>(request: Observable<Answer>): Promise<Answer> {
    return firstValueFrom(request).catch((error: unknown) => {
      const isRefused = error instanceof HttpErrorResponse && error.status >= 400 && error.status < 500;
      throw isRefused ? this.signOutAfterRefusal() : this.createError('failed');
    });
  }

  /** Signs the person out after a refused request, because their access may have ended. Returns the error to throw. */
  private signOutAfterRefusal(): UserFacingError {
    this.accessToken = '';
    return this.createError('refused');
  }

  private createError(reason: 'failed' | 'refused'): UserFacingError {
    return new UserFacingError(this.language.text(`cloudDrive.${reason}`));
  }
}
