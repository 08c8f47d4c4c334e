#!/usr/bin/env python3
import email
import io
import subprocess
import sys
from email.generator import BytesGenerator
from email.header import decode_header
from pathlib import Path

def raw(m):
    out=io.BytesIO(); BytesGenerator(out, mangle_from_=False, maxheaderlen=0).flatten(m); return out.getvalue()
def leaves(m):
    if m.get_content_maintype()=='multipart' and m.is_multipart():
        for p in m.get_payload(): yield from leaves(p)
    else: yield m
def content(m):
    if m.is_multipart(): return b''.join(raw(p) for p in m.get_payload())
    return m.get_payload(decode=True) or b''
def main():
    tool=subprocess.Popen([sys.argv[1]],stdin=subprocess.PIPE,stdout=subprocess.PIPE,text=True)
    bad=0;n=0
    for folder in sys.argv[2:]:
        for f in sorted(p for p in Path(folder).rglob('*') if p.is_file()):
            tool.stdin.write(f"{f}\n"); tool.stdin.flush()
            ours=[]
            for line in tool.stdout:
                if line=='\n': break
                t,nm,fl,c=line.rstrip('\n').split('\t')
                ours.append((bytes.fromhex(t).lower().decode('latin1'),bytes.fromhex(nm),int(fl),bytes.fromhex(c)))
            theirs=[(p.get_content_type() if p['content-type'] else '',p.get_param('name') or p.get_param('filename',header='content-disposition') or '',content(p)) for p in leaves(email.message_from_bytes(f.read_bytes()))]
            n+=1
            why=None
            if [o[0] for o in ours]!=[t[0] for t in theirs]: why=f"types {[o[0] for o in ours]} {[t[0] for t in theirs]}"
            else:
                for o,t in zip(ours,theirs):
                    if o[1].decode('latin1')!=t[1]: why=f"name {o[1]} {t[1]}"
                    a,b=o[3].strip(b'\0\t\r\n '),t[2].strip(b'\0\t\r\n ')
                    if a!=b and not (o[0].startswith('application') and b.startswith(a)):
                        i=next((i for i,(x,y) in enumerate(zip(a,b)) if x!=y),min(len(a),len(b)))
                        why=f"content {o[0]} at {i} of {len(a)},{len(b)}: {a[max(0,i-20):i+30]} {b[max(0,i-20):i+30]}"
            if why: bad+=1; print(f.name,why[:400])
    print(n,bad)
main()
