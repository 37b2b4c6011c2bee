/**
 * All that is still to come, each with the least that the rest of the page relies on: managers, bindings of elements
 * that the markup lacks, frames without a handler, items without a card.
 *
 * A feature that is built empties its group, the group's own imports included, and the compiler shows who used it.
 * The heading stays, so that changes to neighbouring groups merge.
 */

// ---- cloud copies of chats

// ---- retries

// ---- remote prompts

// ---- telemetry

// ---- task notifications

// ---- rewind

// ---- setup

// ---- rojo

// ---- picker

// ---- slash commands

// ---- announcements

// ---- notices of Studio and Blender

// ---- playtest cards

// ---- galleries, effect sheets and 3D previews

// ---- plans

// ---- skills
