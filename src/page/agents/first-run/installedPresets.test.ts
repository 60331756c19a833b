/*
 * Tries the choice of the first preset with a table of hired agents and wishes. The expected
 * numbers are the ends of the preset ids.
 */
import { expect, it } from 'vitest'
import { OFFICIAL_PRESET_AGENTS } from '#shared/officialAgents.ts'
import { findInitialPreset } from './installedPresets.ts'

const hiredAs = (id: string, agentId?: string) => ({
  id,
  presetAgentState: agentId ? { source: 'official-preset', agentId } : null,
})
/**
 * Preset 2 is known by the agent's own id and preset 1 by its state, so 3 is the first one free.
 */
const HIRED = [hiredAs('main'), hiredAs('official-preset-2'), hiredAs('mine', 'official-preset-1')]
const ALL = OFFICIAL_PRESET_AGENTS.map(({ agentId }) => hiredAs(agentId))

// The list begins with preset 2, which is why the fallback is 2 and not 1.
it.each([
  ['the first who can still be hired', HIRED, '', false, 3],
  ['the first one when all are there', ALL, '', false, 2],
  ['the one asked for', HIRED, 'official-preset-5', true, 5],
  ['the one that an agent was hired as', HIRED, 'mine', true, 1],
  ['the first one for somebody unknown', HIRED, 'who', true, 2],
  ['who can be hired instead of somebody unknown', HIRED, 'who', false, 3],
])('shows %s', (_who, agents, wantedId, isIntro, number) => {
  expect(findInitialPreset(OFFICIAL_PRESET_AGENTS, agents, { wantedId, isIntro })?.agentId).toBe(
    `official-preset-${number}`,
  )
})
