import { isDeletedMember } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { NewsfeedPost } from '@common/wire/newsfeed';

/** Who decides about a reported post: those for safeguarding, else all administrators, but never its author. */
export function officersFor(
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
