#!/usr/bin/env python3
"""Finds what the compiler and the linker let pass without a word. Part of ./test.
- A type that two files define under one name: the program would run with the wrong one's code.
- A type of one .cpp outside `namespace {}`: the next one of that name would be such a case.
- A word or condition of plays that is registered twice.
- A component that neither content nor code creates. Where that is meant, say why above its table: `// In no scene: …`
- A sound that the code plays and `content/scenes/Initializer/sounds.json` doesn't have: it would stay silent.
"""
import re
import sys
from collections import defaultdict
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
FOLDERS = ["app", "backend", "bench", "engine", "game", "liveops", "qa", "sdk", "tests"]
NOT_CODE = re.compile(r'R"(\w*)\(.*?\)\1"|"(?:\\.|[^"\\\n])*"|(?<!\w)\'(?:\\.|[^\'\\])+\'|//[^\n]*|/\*.*?\*/', re.S)
SCOPE = re.compile(r"^namespace ?([\w:]*) \{|^(?:struct|class|enum class|enum) (\w+)(?: final)?(?: :[^:{;][^{;]*)?\s*\{|[{}]", re.M)


def types_of(text):
    """The full names of the types that other files could see."""
    scopes = []
    for match in SCOPE.finditer(NOT_CODE.sub("", text)):
        if match[0] == "}":
            scopes = scopes[:-1]
            continue
        if match[2] and all(scopes):
            yield "::".join(scopes + [match[2]])
        scopes.append(match[1])                     # empty: no name; None: no namespace


def type_problems(sources):
    homes = defaultdict(list)
    for name, text in sources.items():
        for type_name in set(types_of(text)):
            homes[type_name].append(name)
    declared = set(re.findall(r"\b(?:struct|class) (\w+)", "".join(t for n, t in sources.items() if n.endswith(".h"))))
    for type_name, files in homes.items():
        if len(files) > 1:
            yield f"{type_name} is defined in {' and in '.join(files)}"
        elif files[0].endswith(".cpp") and "::" not in type_name and type_name not in declared:
            yield f"{files[0]}: {type_name} belongs into namespace {{}}"


def word_problems(sources):
    homes = defaultdict(list)
    for name, text in sources.items():
        for kind, word in re.findall(r"^PLAY_(WORD|SETTING|CONDITION)\((\w+)", text, re.M):
            homes["condition" if kind == "CONDITION" else "word", word].append(name)
    for (kind, word), files in homes.items():
        if len(files) > 1:
            yield f"the {kind} {word} is registered in {' and in '.join(files)}"


def component_problems(sources):
    game = {name: text for name, text in sources.items() if not re.search(r"Tests\.cpp$|^tests/|^bench/", name)}
    files = [path for folder in ("scenes", "templates") for path in (ROOT / "content" / folder).rglob("*.json")]
    code = "".join(game.values())
    created = set(re.findall(r'"(?:\w+::)*([A-Z]\w*)":', "".join(path.read_text() for path in files)))
    created |= set(re.findall(r"(?:Add\w*|Create\w*|Ensure\w*)<(?:\w+::)*(\w+)>", code))
    created |= set(re.findall(r"[:,]\s+public (?:\w+::)*(\w+)", code))
    # Stored records are no components: the storage creates them by their tables.
    created |= set(re.findall(r"TYPE_TABLE\(\s*(?:\w+::)*(\w+),\s*(?:\w+::)*(?:StorageObject|BaseStorageKeyValueStore)\b", code))
    for name, text in game.items():
        for above, component in re.findall(r"^((?://.*\n)*)TYPE_TABLE\(\s*(?:\w+::)*(\w+),", text, re.M):
            if component not in created and "In no scene" not in above and "unbuilt" not in above:
                yield f"{name}: nothing creates {component}; if that is meant, write `// In no scene: WHY` above its table"


def sound_problems(sources):
    listed = (ROOT / "content/scenes/Initializer/sounds.json").read_text()
    known = set(re.findall(r'"([^"]+)"', re.search(r'"soundsList": \[(.*?)\]', listed, re.S)[1].lower()))
    for name, text in sources.items():
        for call in re.findall(r"(?:SoundManager::Play|SpawnOrb)\(([^;]*);", text):
            for sound in re.findall(r'"([^"]*)"', call):
                if sound.lower() not in known:
                    yield f"{name}: there is no sound \"{sound}\" in content/scenes/Initializer/sounds.json"


def main():
    paths = sorted(path for folder in FOLDERS for path in (ROOT / folder).rglob("*") if path.suffix in (".h", ".cpp"))
    sources = {str(path.relative_to(ROOT)): path.read_text() for path in paths}
    problems = [*type_problems(sources), *word_problems(sources), *component_problems(sources), *sound_problems(sources)]
    print("\n".join(problems))
    return bool(problems)


sys.exit(main())
