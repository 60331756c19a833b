import { computed } from 'vue'
import { buildMemberSlides } from '../../payments/memberStatus.ts'
import { useMemberStore } from '../../payments/memberStore.ts'
import { memberVisualTone } from '../../payments/memberTone.ts'

/** The tone of the user's own level. */
export function useMemberTone() {
  const member = useMemberStore()
  return computed(() =>
    member.status?.enabled
      ? memberVisualTone(member.status.level, buildMemberSlides(member.status, member.levels))
      : 'bronze',
  )
}
