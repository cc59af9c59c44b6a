import { isDeletedMember } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { NewsfeedPost } from '@common/wire/newsfeed';

/**
 * The officers who decide about a reported post: those responsible for safeguarding, or else all administrators. The
 * post's author is never among them.
 */
export function officersForReport(
  post: Pick<NewsfeedPost, 'userAccountId'>,
  members: readonly Contact[],
): Contact[] {
  const administrators = members.filter(
    (member) =>
      member.voucherAdministrator && !isDeletedMember(member) && member.userAccountId !== post.userAccountId,
  );
  const safeguarding = administrators.filter(
    ({ address }) => address.clubAccesses?.roleRef === 'safeGuarding',
  );
  return safeguarding.length ? safeguarding : administrators;
}
