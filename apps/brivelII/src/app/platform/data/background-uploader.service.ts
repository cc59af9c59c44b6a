import { HttpClient, HttpErrorResponse, HttpEventType } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import { UPLOAD_CHUNK_BYTES, uploadProblem, type UploadProblem, uploadProblemKey } from '@common/uploads';
import { BehaviorSubject, firstValueFrom, last, type Observable, Subject, takeUntil, tap } from 'rxjs';
import { LanguageService } from './language.service';
import { UserFacingError } from './user-facing-error';

/** How many files travel at the same time. */
const atOnce = 4;
/** Milliseconds before a part that didn't get through leaves again. */
const pauses = [1000, 3000, 8000];
/** A part over a slow mobile connection. */
const partTakes = 300_000;

export type UploadFailure = UploadProblem | 'interrupted' | 'refused' | 'ended' | 'cancelled';

/** Says in words for the person why a file didn't arrive. All but a refusal may be tried again. */
export class UploadError extends UserFacingError {
  constructor(
    readonly reason: UploadFailure,
    message: string,
  ) {
    super(message);
  }
}

/** The person themselves has stopped it. */
export const isGivenUp = (error: unknown): boolean =>
  error instanceof UploadError && error.reason === 'cancelled';

/** A file on its way. */
export interface Transfer {
  /** From 0 to 1. */
  readonly progress: Observable<number>;
  /** Fails with an `UploadError`. */
  readonly done: Promise<void>;
  cancel(): void;
}

/**
 * Sends files to the media storage while the person does something else. A file is read and sent part by part, so a
 * large one neither fills the memory nor holds the screen, and one that starts again goes on where it broke off.
 */
@Injectable({ providedIn: 'root' })
export class BackgroundUploader {
  private readonly http = inject(HttpClient);
  private readonly language = inject(LanguageService);
  private readonly waiting: (() => void)[] = [];
  private running = 0;

  /** `address` is what the server gave for this file. `poster` is the first picture of a video. */
  send(file: Blob, address: string, { poster }: { poster?: Blob } = {}): Transfer {
    const progress = new BehaviorSubject(0);
    const cancelled = new Subject<void>();
    const work = async () => {
      const fault = uploadProblem(file.type, file.size, true);
      if (fault) throw this.refusal(fault, file);
      await this.turn(cancelled);
      try {
        await this.sendParts(file, address, poster, progress, cancelled);
      } finally {
        this.running--;
        this.waiting.shift()?.();
      }
    };
    const done = work();
    done.then(
      () => progress.complete(),
      () => progress.complete(),
    );
    return { progress, done, cancel: () => cancelled.next() };
  }

  /** Before anything of a file is sent. */
  refusal(fault: UploadProblem, { type }: Blob): UploadError {
    return new UploadError(fault, this.language.text(uploadProblemKey(fault, type)));
  }

  error(reason: UploadFailure): UploadError {
    return new UploadError(reason, this.language.text(`upload.${reason}`));
  }

  private async turn(cancelled: Observable<void>): Promise<void> {
    if (this.running >= atOnce) {
      await new Promise<void>((start, stop) => {
        const leave = cancelled.subscribe(() => {
          this.waiting.splice(this.waiting.indexOf(next), 1);
          stop(this.error('cancelled'));
        });
        const next = () => {
          leave.unsubscribe();
          start();
        };
        this.waiting.push(next);
      });
    }
    this.running++;
  }

  private async sendParts(
    file: Blob,
    address: string,
    poster: Blob | undefined,
    progress: BehaviorSubject<number>,
    cancelled: Observable<void>,
  ): Promise<void> {
    const url = new URL(address, Environment.mediaStorage).href;
    const ask = <T>(method: string, path = '', body?: Blob, sent?: (bytes: number) => void) =>
      this.ask<T>(method, url + path, body, sent, cancelled);
    const { parts } = (await ask<{ parts: number[] }>('GET')) ?? { parts: [] };
    const there = new Set(parts);
    if (poster) {
      await ask('PUT', '/poster', poster);
    }
    for (let part = 0; part * UPLOAD_CHUNK_BYTES < file.size; part++) {
      const start = part * UPLOAD_CHUNK_BYTES;
      const slice = file.slice(start, start + UPLOAD_CHUNK_BYTES);
      const show = (bytes: number) => progress.next(Math.min(1, (start + bytes) / file.size));
      if (!there.has(part)) {
        await ask('PUT', `/${part}`, slice, show);
      }
      show(slice.size);
    }
    await ask('POST');
  }

  private async ask<T>(
    method: string,
    url: string,
    body: Blob | undefined,
    sent: ((bytes: number) => void) | undefined,
    cancelled: Observable<void>,
  ): Promise<T | undefined> {
    const headers = { timeout: String(partTakes) };
    for (let attempt = 0; ; attempt++) {
      const request = this.http.request(method, url, {
        body,
        headers,
        observe: 'events',
        reportProgress: true,
        responseType: method === 'GET' ? 'json' : ('text' as 'json'),
      });
      try {
        const answer = await firstValueFrom(
          request.pipe(
            tap((event) => event.type === HttpEventType.UploadProgress && sent?.(event.loaded)),
            last(),
            takeUntil(cancelled),
          ),
          { defaultValue: undefined },
        );
        if (answer?.type === HttpEventType.Response) return answer.body as T;
        throw this.error('cancelled');
      } catch (error) {
        if (error instanceof UploadError) throw error;
        const status = error instanceof HttpErrorResponse ? error.status : 0;
        const refusal = refusals[status] ?? (status >= 400 && status < 500 ? 'refused' : undefined);
        if (refusal) throw this.error(refusal);
        const pause = pauses[attempt];
        if (!pause) throw this.error('interrupted');
        await this.wait(pause, cancelled);
      }
    }
  }

  private wait(milliseconds: number, cancelled: Observable<void>): Promise<void> {
    return new Promise((goOn, stop) => {
      const timer = setTimeout(() => {
        leave.unsubscribe();
        goOn();
      }, milliseconds);
      const leave = cancelled.subscribe(() => {
        clearTimeout(timer);
        leave.unsubscribe();
        stop(this.error('cancelled'));
      });
    });
  }
}

const refusals: Record<number, UploadFailure> = { 410: 'ended', 413: 'tooLarge', 415: 'type' };
