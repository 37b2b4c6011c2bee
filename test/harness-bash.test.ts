// biome-ignore-all lint/suspicious/noTemplateCurlyInString: these are parameters of the shell
import { describe, expect, test } from 'vitest';
import { type Difference, outcomeOf, runInBash, runInHarness } from './beside-bash.ts';

/** The shell harness beside Bash and the GNU tools: what a line prints, answers and leaves in the folder. */
const FILES = {
  'a.txt': 'one\ntwo\nthree\n',
  'b.lua': 'local x = 1\nprint(x)\n',
  csv: 'a,b,c\n1,2,3\n',
  'empty/': '',
  nums: '3\n10\n2\n2\n',
  'sp ace.txt': 'q\n',
  'src/deep/n.lua': 'local y\n',
  'src/m.lua': 'local M = {}\nfunction M.go()\n  return 1\nend\nreturn M\n',
};

/**
 * No answers are written down here, because Bash supplies them when the test runs. For the first
 * arithmetic line these are 7 9 3 -3 -1 512 4 5: division cuts towards zero, powers group from the
 * right, and the minus binds before the power. A line must therefore print nothing that differs
 * between two runs or folders, which is why pwd is only counted. The backslashes are doubled for
 * the string literal, so the shell sees half of them. Where a line holds several commands, later
 * ones often show what the earlier ones left behind, such as $? or a file.
 */
const SAME = [
  // words
  `echo "a  b" 'c $HOME' "$UNSET|" a\\ b a\\'b \\$x "\\$x \\" \\\\ \\q" 'it'\\''s' $'a\\tb\\x41'`,
  'x=a.txt; x+=.bak; echo $x ${x}y ${#x} "$x" ${y:-def} ${y-def} ${x:+alt} ${z:=9} $z',
  'x=; echo "[${x:-e}][${x-e}][${x:+e}][${x+e}]"',
  'x=$(printf "a\\n\\n\\n"); echo "[$x]" `echo back` "$(cat a.txt)"',
  'for f in $(ls src); do echo "- $f"; done; w=" a  b "; set -- $w "$w" x$w $UNSET; echo "$#|$1|$3|$4"; [ -n $UNSET ] && echo 1',
  'show() { printf "<%s>" "$@"; echo; }; x="a,,b c ,"; IFS=,; show $x; IFS=", "; show $x ,a; IFS=; show $x; show "$*" $@',
  'show() { printf "<%s>" "$@"; echo; }; set -- "a b" c; show $@ "$@" "x$@y" $* ${1+"$@"}; w="*.txt a"; show $w "$w"; set --; show 1 $@ "$@"',
  'show() { printf "<%s>" "$@"; echo; }; show ${N:-a\\ b "c  d" e  f} ${N:="g h"} "${M:-\'Player\' $N}" "${M-"i  j"}" ${M:-\'k  l\'} "" $M""',
  "cat <<EOF\n${N:-'none'} ${N:-\"a  b\"} ${HOME:+'x'}\nEOF",
  'f="a b"; x=$f; y="*"; case $f in a\\ b) echo "$x" "$y";; esac; [[ $f == "a b" ]] && echo 1; cat <<< $f',
  'echo *.txt; echo src/*; echo */*.lua; echo *.none [ab].* "*" \\*.txt',
  'cat <<EOF\nx=$((1+2)) $(echo sub) \\$y \\\\ "q" \\"\nEOF',
  "cat > new.lua <<'EOF'\nlocal s = \"$HOME\" -- it's\nEOF\ncat new.lua",
  'cat <<-EOF\n\t\ttabs\n\tEOF\ncat <<< "a b"',
  // arithmetic and conditions
  'echo $((1+2*3)) $(((1+2)*3)) $((7/2)) $((-7/2)) $((-7%3)) $((2**3**2)) $((-2**2)) $((10-3-2))',
  'echo $((5>3)) $((1&&0)) $((0||2)) $((!5)) $((~5)) $((6&3|8^1)) $((1<<4>>2)) $((0x1f)) $((1,2))',
  'i=5; echo $((i++)) $((++i)) $((i--)) $i $((i+=3)) $((i<<=1)) $i; ((i>99)); echo $?; let j=i/2; echo $j',
  '[[ abc == a* && abc != b* ]] && echo 1; [[ "" && x || y ]] && echo 2; [[ ! "" && x ]] && echo 3',
  '[[ abc =~ ^a.c$ ]] && echo 1; [[ a < b ]] && echo 2; [[ 10 -gt 9 ]] && echo 3; [[ (a || "") && "" ]] || echo 4',
  '[ -f a.txt -a -d src ] && [ ! -e nope ] && [ -s a.txt ] && [ -z "$UNSET" -o a = b ] && echo yes',
  // control flow
  'true || echo a && echo b; false && echo c || echo d; ! true; echo $?; false; echo $?; nosuch; echo $?',
  'if [ -e nope ]; then echo 1; elif [[ -d src ]]; then echo 2; else echo 3; fi; if false; then :; fi; echo $?',
  'for ((i=0;i<5;i++)); do ((i==1)) && continue; ((i==3)) && break; echo $i; done; echo $i',
  'for i in 1 2; do for j in a b; do [ $j = b ] && continue 2; echo $i$j; done; done',
  'for i in 1 2 3; do for j in a b; do break 2; done; echo never; done; echo end',
  'i=0; until [ $i -ge 3 ]; do i=$((i+1)); echo $i; done | tail -1',
  'case b in a) echo 1 ;& b) echo 2 ;& c) echo 3 ;; d) echo 4 ;; esac; case b in a|b) echo 1 ;;& b*) echo 2 ;; esac',
  'case \'?\' in \\?) echo 1;; esac; case a in \\?) echo 2;; [a-c]) echo 3;; esac; case "a/b" in a*) echo 4;; esac',
  'f() { x=2; return 4; }; x=1; f; echo $? $x; g() { h; }; h() { echo late; }; g',
  'while IFS= read -r line; do echo "[$line]"; done < a.txt; read a b <<< "one two three"; echo "$b"',
  "printf 'a b c\\n' | { read x y; echo \"$x|$y\"; }; eval 'v=5; echo $v'; echo $v",
  'X=1 printenv X; echo "[$X]"; export A=1; unset A; echo "[$A]"; echo a; exit 3; echo b',
  'cd src && ls && cd deep; cat ../../a.txt; cd nope 2> /dev/null || echo failed',
  'f() { local v=1; echo "$1"; }; f a; echo "$v"; (exit 3); echo on; echo x | read v; echo "$v"; eval "exit 3"; echo off',
  // redirections and pipes
  'echo a > o; echo b >> o; cat < o; : > o; cat o; { echo out; ls nope; } &> all; wc -l < all',
  'ls nope > both 2>&1; wc -l < both; ls nope 2>&1 | wc -l; ls nope 2>/dev/null; echo $?; echo err >&2',
  'for f in src/*; do echo "$f"; done > src/new; cat src/new; { ls; [ -e log ] && ls src; } >> log; cat log',
  'ls > list; cat list; find src -type f > found; wc -l < found; rm found; grep -rl o . >> hits; wc -l < hits; rm hits; echo * > words; cat words',
  'echo hi | tee t1 t2 | cat - a.txt; echo hi | tee -a t1 > /dev/null; cat t1 t2',
  "echo one; # don't\necho a#b \\\n  c &&\n  echo d",
  // files
  'mkdir -p p/q/r && touch p/q/z && ls p/q; cp a.txt c.txt; mv b.lua d.lua; rm a.txt; rm -r src; rm -f nope; ls',
  'rm -rf "$UNSET" $UNSET/nothing; ls; ls nope; echo $?',
  'find . -name "*.lua" | sort; find src -type f | wc -l; find . -maxdepth 1 -type d | sort; find src -mindepth 2',
  'basename src/m.lua .lua; basename /a/b/; dirname src/m.lua; dirname a; dirname /a; dirname /; dirname a/b/',
  'find . -iname "*.LUA" ! -path "./src/d*" -print0 | sort -z | xargs -0 head -n 1; printf "b\\na\\0c\\0" | sort -zr | tr "\\0" ,',
  'find . -type f \\( -name "*.txt" -o -not -name "*.*" \\) -print0 | sort -z | while IFS= read -r -d "" f; do echo "[$f]"; done',
  'find . -name "*.lua" -type f | sort | while read -r f; do echo "== $f"; head -n 1 "$f"; done',
  'find src -type f | sort | xargs cat | wc -l; ls src | xargs -I{} echo "<{}>"',
  'find . -name "sp*" -print0 | xargs -0 cat; grep -rn "print(" . | head -1; grep -c "go()$" src/m.lua',
  // search
  'grep -rn local src | sort; grep -rl local . | sort; grep -c local b.lua src/m.lua; grep zzz a.txt; echo $?',
  "grep -v two a.txt; grep -in ONE a.txt; grep -E 'one|two' a.txt; grep 'one\\|two' a.txt; grep -o 't[a-z]*' a.txt",
  'grep -A1 one a.txt; grep -B1 -n three a.txt; grep -w on a.txt; echo $?; grep -F M.go src/m.lua; grep -m1 t a.txt',
  'cat a.txt | grep -n t; : | grep x; echo $?; grep -q two a.txt && echo found; grep -h o a.txt csv; grep -L one a.txt csv',
  // filters
  'sort nums; sort -n nums; sort -rn nums; sort -u nums; sort nums | uniq -c; sort nums | uniq -d',
  'head -n 2 a.txt; head -1 a.txt; tail -n 2 a.txt; tail -n +2 a.txt; head -c 5 a.txt; tail -c 4 a.txt',
  "cut -d, -f1,3 csv; cut -c1-2 a.txt; tr a-z A-Z < a.txt; tr -d '\\n' < a.txt; echo 'a   b' | tr -s ' '; nl a.txt",
  'wc -l a.txt; wc -l < a.txt; cat a.txt | wc -c; echo a b c | wc -w',
  'echo -n a; echo -e "b\\tc"; echo "a\\nb"; printf "%s-%s\\n" a b; printf "%d%%\\n" 3; sleep 0; pwd | wc -l',
];

/**
 * Each entry has the line, the reason for the difference and what the harness is to answer. An
 * answer names just the parts that matter to it. For "wc a.txt nums", a.txt has 3 lines, 3 words
 * and 4 + 4 + 6 = 14 bytes, and nums has 4 lines, 4 words and 2 + 3 + 2 + 2 = 9 bytes. GNU wc
 * would pad these columns and add a total of 7 7 23. A new entry belongs here only if the
 * difference is meant; otherwise the line goes to the list above.
 */
const DIFFERENT: readonly Difference[] = [
  ['echo a\\b', 'a backslash before a name stays, since it separates folders', { stdout: 'a\\b\n' }],
  ['seq 3', 'only the commands of the table exist', { exitCode: 127, complains: true }],
  ['cat nope; echo on', 'a file that cannot be read ends the run', { exitCode: 1, complains: true }],
  ['cat -n a.txt', 'cat takes every argument for a file', { exitCode: 1, complains: true }],
  [
    'ls nums a.txt',
    'ls lists every operand under its name, in the order given',
    { stdout: 'nums:\nnums\n\na.txt:\na.txt\n' },
  ],
  ['wc a.txt nums', 'wc neither pads nor adds up', { stdout: '3 3 14 a.txt\n4 4 9 nums\n' }],
  [
    "grep '(x)' b.lua",
    'a bare parenthesis groups in basic patterns too',
    { stdout: 'local x = 1\nprint(x)\n' },
  ],
  [
    "grep -rn 'one|zzz' a.txt | head; grep -q 'one|zzz' a.txt && grep 'one|zzz' a.txt | wc -l; grep 'one|zzz' a.txt; echo $?",
    'a bare bar separates alternatives, wherever only a reader sees the answer',
    { stdout: '1:one\n1\none\n0\n' },
  ],
  [
    "cat nums; find . -newer csv | head; awk '{print $NF}' csv || sed '$!d' csv 2>&1 || cat csv",
    'a form that a command lacks fails it alone',
    { stdout: '3\n10\n2\n2\nsed: unsupported command: !\na,b,c\n1,2,3\n', complains: true },
  ],
  ['find . -name csv -delete', 'find refuses what it does not know', { exitCode: 1, complains: true }],
];

// The GNU tools name the Free Software Foundation in their version text, while the ls of macOS,
// for one, doesn't. Without them, or without any output from Bash, both groups are left out, since
// other tools would differ from the harness for reasons of their own. Even the list of differences
// needs Bash, for its last check. The condition is worked out once, while the tests are being
// collected.
describe.skipIf(!runInBash({}, 'ls --version').stdout?.includes('Free Software'))('beside Bash', () => {
  test.each(SAME)('the same: %s', async (line) => {
    // Both sides are given the same files for each line, so a line may remove or overwrite them,
    // as "rm -r src" does, without spoiling the next one. The whole outcome is compared: a line
    // that prints the right text but leaves another file behind fails.
    expect(await runInHarness(FILES, line)).toEqual(runInBash(FILES, line));
  });

  // The title takes the line and the reason, in this order, so a failure says at once which
  // deliberate difference has broken. The answer comes third and stays out of the title.
  test.each(DIFFERENT)('%s: %s', async (line, _reason, answer) => {
    // Run once and kept, because the same outcome is held against two others.
    const outcome = await runInHarness(FILES, line);
    // The short answer and the starting files are made into a full outcome first, so that it can
    // be compared with what the harness gives.
    expect(outcome).toEqual(outcomeOf(FILES, answer));
    // Keeps the list honest: if the harness comes to do what Bash does, or an entry never
    // differed, this fails. Such a line then belongs in the list of equal ones.
    expect(outcome).not.toEqual(runInBash(FILES, line));
  });
});
