import { inject, Injectable } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { firstValueFrom } from 'rxjs';

export interface Faq {
  question: string;
  answer: string;
}

/** The texts between such tags, in their order. */
function between(text: string, tag: string): string[] {
  const found = text.matchAll(new RegExp(`<${tag}>(.*?)</${tag}>`, 'gs'));
  return Array.from(found, ([, inner = '']) => inner.trim());
}

/** Nothing unless each question has its answer. */
export function readFaq(text: string): Faq[] {
  const questions = between(text, 'question');
  const answers = between(text, 'answer');
  return questions.length === answers.length
    ? questions.map((question, place) => ({ question, answer: answers[place] ?? '' }))
    : [];
}

export const readArticle = (text: string) => ({ bodyContent: between(text, 'bodyContent')[0] ?? '' });

/** Reads the texts of help pages that lie in files of their own. */
@Injectable({ providedIn: 'root' })
export class HelpTexts {
  private readonly http = inject(HttpService);

  /** Empty when it can't be read. */
  read(address: string): Promise<string> {
    return firstValueFrom(this.http.absoluteGetText(address)).catch(() => '');
  }
}
