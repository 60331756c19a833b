/*
 * Builds a full example turn and pins the order of its envelopes, blank lines and addresses.
 */
import { expect, it } from 'vitest'
import { buildExampleTurn } from './exampleTurn.fixture.ts'

it('writes the pieces of a turn in the order that the agent and the readers expect', () => {
  // Cuts each line behind "_META:" or a full-width colon, so the values that follow play no part
  // in the comparison.
  const lines = buildExampleTurn('Due on Friday.')
    .split('\n')
    .map((line) => line.replace(/(_META:).*|(：).*/, '$1$2'))
  // Only blank lines, markers, metadata labels, lines that begin with "http" and lines with
  // "notes" are compared; a change in other lines goes unnoticed here.
  expect(lines.filter((line) => /^$|QUELVAR|_META:|^http|notes/.test(line))).toEqual([
    '[[QUELVAR_AGENT_DELEGATION_START]]',
    'AGENT_DELEGATION_META:',
    '[[QUELVAR_AGENT_DELEGATION_END]]',
    '',
    '[[QUELVAR_PREFERRED_SKILLS_START]]',
    'PREFERRED_SKILLS_META:',
    '[[QUELVAR_PREFERRED_SKILLS_END]]',
    '',
    '[[QUELVAR_DOCUMENT_CONTEXT_START]]',
    'ATTACHMENTS_META:',
    '[[QUELVAR_DOCUMENT_CONTEXT_END]]',
    '[[QUELVAR_USER_PROMPT_START]]',
    '',
    '[[QUELVAR_USER_PROMPT_END]]',
    '',
    'https://files.example/cat...1.png',
    'https://files.example/sea',
    '',
    'notes.txt：',
    '[[QUELVAR_FILE_ATTACHMENTS_START]]',
    'FILE_ATTACHMENTS_META:',
    '[[QUELVAR_FILE_ATTACHMENTS_END]]',
    '[[QUELVAR_CLOUD_MATERIALS_START]]',
    'CLOUD_MATERIALS_META:',
    '[[QUELVAR_CLOUD_MATERIALS_END]]',
    '[[QUELVAR_ATTACHMENT_ORDER_START]]',
    'ATTACHMENT_ORDER_META:',
    '[[QUELVAR_ATTACHMENT_ORDER_END]]',
  ])
})
