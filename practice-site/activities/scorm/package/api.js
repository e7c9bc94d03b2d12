// The standard's way to find the runtime: climb the parent windows until one has it.
{
  let holder = window
  while (!holder.API && holder !== holder.parent) holder = holder.parent
  window.lms = holder.API
}
